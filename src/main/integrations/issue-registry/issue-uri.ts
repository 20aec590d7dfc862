/** Names an issue across all projects and trackers, for example "ivra://issue/w1/github/%2312". */
export function buildIvraUri(projectId: string, provider: string, issueKey: string): string {
  return `${issueUrisOf(projectId)}${encodeURIComponent(provider)}/${encodeURIComponent(issueKey)}`
}

/** What the URIs of all issues of a project begin with. */
export function issueUrisOf(projectId: string): string {
  return `ivra://issue/${encodeURIComponent(projectId)}/`
}
