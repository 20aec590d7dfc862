export const ACCOUNT_PROVIDERS = ['github', 'gitlab', 'jira', 'linear'] as const
export type AccountProvider = (typeof ACCOUNT_PROVIDERS)[number]

export const TRACKER_LABELS: Record<string, string> = {
  github: 'GitHub',
  gitlab: 'GitLab',
  jira: 'Jira',
  linear: 'Linear',
  local: 'Local',
}

/** The projects that use an account: all of them, or only this one. */
export type Scope = 'global' | 'project'

export function scopedCredentialKey(provider: AccountProvider, scope: Scope, projectId: string): string {
  return scope === 'project' ? `${provider}:repo:${projectId}` : provider
}
