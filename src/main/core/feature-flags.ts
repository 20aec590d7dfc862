import { CODEX_ENABLED } from '@shared/codex-flag'

/** The optional features of this build. */
export const featureFlags: Readonly<Record<'slack' | 'codex' | 'opencode', boolean>> = {
  slack: false,
  codex: CODEX_ENABLED,
  opencode: true,
}
