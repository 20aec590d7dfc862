import { useBoardStore } from '@ui/project'
import { dispatchIssue } from '@ui/session/dispatch'
import { selectIssue, setActiveView } from '@ui/session/tabs'
import { openInBrowser, tellFailure } from '@ui/shell'

/** Opens an epic in its own view, and any other issue in the board's details. */
export function showIssue(issueNumber: number): void {
  const isEpic = useBoardStore.getState().epics.some(({ number }) => number === issueNumber)
  if (isEpic) {
    setActiveView(`epic-${issueNumber}`)
  } else {
    selectIssue(String(issueNumber))
    setActiveView('tasks')
  }
}

/** Shows an issue of the local tracker here, and any other in its tracker. */
export function openIssue(issueNumber: number): void {
  if (useBoardStore.getState().trackerParams?.provider === 'local') showIssue(issueNumber)
  else handleOpenIssueInTracker(issueNumber)
}

export function handleOpenIssueInTracker(issueNumber: number): void {
  const url = useBoardStore.getState().getIssueUrl(issueNumber)
  if (url) openInBrowser(url)
}

/** Dispatches the issue, and tells the user when the request fails. */
export function startIssue(issueNumber: number, title: string, role: string): Promise<void> {
  return dispatchIssue(issueNumber, title, role).catch(tellFailure(`"${title}" could not be started`))
}
