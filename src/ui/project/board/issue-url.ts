import type { TrackerParams } from '@shared/issues'
import { GITHUB_HOST } from '@ui/settings'

export const LINEAR_HOST = 'linear.app'

/** The issue's page in its tracker; null when it has none. */
export function issueUrl(tracker: TrackerParams | null, issueNumber: number): string | null {
  const { provider, site, project_key, team_key, project_owner, repo, github_host = GITHUB_HOST } = tracker ?? {}
  if (provider === 'jira' && site && project_key) return `https://${site}/browse/${project_key}-${issueNumber}`
  if (provider === 'linear' && team_key) return `https://${LINEAR_HOST}/issue/${team_key}-${issueNumber}`
  if (project_owner && repo) return `https://${github_host}/${project_owner}/${repo}/issues/${issueNumber}`
  return null
}
