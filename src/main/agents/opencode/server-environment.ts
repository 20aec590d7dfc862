/** The login and the settings of every OpenCode server that Ivra starts. `configuration` is the user's own, as JSON. */
export function serverEnvironment(password: string, configuration = '{}') {
  return {
    OPENCODE_SERVER_USERNAME: 'opencode',
    OPENCODE_SERVER_PASSWORD: password,
    OPENCODE_CONFIG_CONTENT: continueAfterRefusals(configuration),
  }
}

/** OpenCode would end the turn when the user refuses a call, and leave an agent that works alone with its issue half done. */
function continueAfterRefusals(configuration: string): string {
  try {
    const settings = JSON.parse(configuration)
    return JSON.stringify({ ...settings, experimental: { continue_loop_on_deny: true, ...settings.experimental } })
  } catch {
    return configuration // It may have comments.
  }
}
