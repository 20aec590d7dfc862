/** Fixed at build time: what the windows offer. */
export const featureFlags = {
  slack: false,
  codex: false,
  opencode: true,
  claudePty: false,
}
