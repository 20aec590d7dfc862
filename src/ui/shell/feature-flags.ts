import { CODEX_ENABLED } from '@shared/codex-flag'

/** Fixed at build time: what the windows offer. */
export const featureFlags = {
  slack: false,
  codex: CODEX_ENABLED,
  opencode: true,
  claudePty: false,
  devcontainers: false,
}
