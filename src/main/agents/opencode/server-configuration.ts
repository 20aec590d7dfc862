/**
 * The settings of an OpenCode server, as JSON. OpenCode would end the turn when the user refuses a call, and leave an agent
 * that works alone with its issue half done. `configuration` is the user's own `OPENCODE_CONFIG_CONTENT`.
 */
export function composeConfiguration(configuration = '{}', plugins: string[] = []): string {
  try {
    const settings = JSON.parse(configuration)
    return JSON.stringify({
      ...settings,
      ...(plugins.length > 0 && { plugin: [...(settings.plugin ?? []), ...plugins] }),
      experimental: { continue_loop_on_deny: true, ...settings.experimental },
    })
  } catch {
    return configuration // It may have comments.
  }
}
