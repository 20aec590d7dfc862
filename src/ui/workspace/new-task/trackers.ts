import { isRemoteTracker, type RemoteTrackerKind, TRACKERS } from '@shared/trackers'

export const TRACKER_TEXTS: Record<RemoteTrackerKind, { items: string; subtitle: string }> = {
  github: { items: 'GitHub issues', subtitle: 'Issues & Projects' },
  jira: { items: 'Jira tickets', subtitle: 'Scrum, Kanban, more' },
  linear: { items: 'Linear issues', subtitle: 'linear.app' },
}

export function planDelegatePlaceholder(provider: string | undefined): string {
  const items = isRemoteTracker(provider) ? TRACKER_TEXTS[provider].items : 'specs'
  return `Turn ideas into ${items} — agents code, PRs land in Ready for Review.`
}

export function pairPlaceholder(provider: string | undefined): string {
  return isRemoteTracker(provider)
    ? `Code with an agent — it handles ${TRACKERS[provider].name} and the PR, you merge.`
    : 'Code with an agent — it takes notes, writes the PR, you merge.'
}
