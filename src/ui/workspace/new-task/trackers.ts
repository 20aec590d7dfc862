/** The outside trackers that a project can be connected to. */
export const TRACKERS = [
  { provider: 'github', name: 'GitHub', items: 'GitHub issues', subtitle: 'Issues & Projects' },
  { provider: 'jira', name: 'Jira', items: 'Jira tickets', subtitle: 'Scrum, Kanban, more' },
  { provider: 'linear', name: 'Linear', items: 'Linear issues', subtitle: 'linear.app' },
] as const

const findTracker = (provider: string | undefined) => TRACKERS.find((tracker) => tracker.provider === provider)

export function planDelegatePlaceholder(provider: string | undefined): string {
  return `Turn ideas into ${findTracker(provider)?.items ?? 'specs'} — agents code, PRs land in Ready for Review.`
}

export function pairPlaceholder(provider: string | undefined): string {
  const tracker = findTracker(provider)
  return tracker
    ? `Code with an agent — it handles ${tracker.name} and the PR, you merge.`
    : 'Code with an agent — it takes notes, writes the PR, you merge.'
}
