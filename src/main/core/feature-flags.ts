import { CODEX_ENABLED } from '@shared/codex-flag'

/** What this build offers. */
export const featureFlags: Readonly<Record<'slack' | 'codex' | 'opencode', boolean>> = {
  slack: false,
  codex: CODEX_ENABLED,
  opencode: true,
}
