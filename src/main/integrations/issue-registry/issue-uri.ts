import type { TrackerParams } from '@shared/issues'

/** Names an issue across all projects and trackers, for example "ivra://issue/w1/github/%2312". */
export function buildIvraUri(projectId: string, provider: string, issueKey: string): string {
  return `${issueUrisOf(projectId)}${encodeURIComponent(provider)}/${encodeURIComponent(issueKey)}`
}

/** The common beginning of all issue URIs of a project. */
export function issueUrisOf(projectId: string): string {
  return `ivra://issue/${encodeURIComponent(projectId)}/`
}

/** The key under which a new issue is registered: "PROJ-12" on Jira and Linear, otherwise "#12". */
export function registryKeyOf({ provider, project_key, team_key }: TrackerParams, number: number): string {
  const prefix = { jira: project_key, linear: team_key }[provider as string]
  return prefix ? `${prefix}-${number}` : `#${number}`
}
