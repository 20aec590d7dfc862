/** Whether this build offers Codex, and with it OpenAI's models. Read by the feature flags of both processes. */
export const CODEX_ENABLED: boolean = false
