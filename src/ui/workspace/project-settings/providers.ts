import { ACCOUNT_NAMES, type AccountProvider } from '@ui/settings'

export const ACCOUNT_PROVIDERS = Object.keys(ACCOUNT_NAMES) as AccountProvider[]

/** The projects that use an account: all of them, or only this one. */
export type Scope = 'global' | 'project'

export function scopedCredentialKey(provider: AccountProvider, scope: Scope, projectId: string): string {
  return scope === 'project' ? `${provider}:repo:${projectId}` : provider
}
