import type { TrackerParams } from '@shared/issues'
import { LINEAR_HOST } from '@ui/project'
import { GITHUB_HOST } from '@ui/settings'

/** The page of the tracker's own board; null when it has none. */
export function trackerBoardUrl(tracker: TrackerParams): string | null {
  const { provider, site, project_key, board_id, team_key, project_owner, repo, github_host = GITHUB_HOST } = tracker
  if (provider === 'jira' && site && project_key) {
    const board = board_id ? `/boards/${board_id}` : ''
    return `https://${site}/jira/software/projects/${project_key}${board}`
  }
  if (provider === 'linear' && team_key) return `https://${LINEAR_HOST}/team/${team_key}`
  if (provider === 'github' && project_owner && repo) return `https://${github_host}/${project_owner}/${repo}/issues`
  return null
}
