/** Names an issue across all projects and trackers, for example "ivra://issue/w1/github/%2312". */
export function buildIvraUri(projectId: string, provider: string, issueKey: string): string {
  return `${issueUrisOf(projectId)}${encodeURIComponent(provider)}/${encodeURIComponent(issueKey)}`
}

/** The common beginning of all issue URIs of a project. */
export function issueUrisOf(projectId: string): string {
  return `ivra://issue/${encodeURIComponent(projectId)}/`
}
