import { errorMessageOf } from '@shared/error-message'
import type { Issue, IssueComment } from '@shared/issues'
import { findIssue, useBoardStore } from '@ui/project'
import { useEffect, useState } from 'react'

export type Answer<T> = { kind: 'loading' } | { kind: 'failed'; reason: string } | { kind: 'loaded'; value: T }

/** Fetches an issue and then its comments, and both again after each board refresh or change of its card. */
export function useIssue(issueNumber: number): { issue: Answer<Issue>; comments: Answer<IssueComment[]> } {
  const trackerParams = useBoardStore((board) => board.trackerParams)
  const [issue, setIssue] = useState<Answer<Issue>>({ kind: 'loading' })
  const [comments, setComments] = useState<Answer<IssueComment[]>>({ kind: 'loading' })

  useEffect(() => {
    if (!trackerParams) return
    const request = { ...trackerParams, issueNumber }
    let turn = 0
    const load = async () => {
      const own = ++turn
      const isCurrent = () => own === turn
      const isRead = await keepAnswer(WindowBridge.tracker.getIssue(request), isCurrent, setIssue)
      if (isRead) await keepAnswer(WindowBridge.tracker.listIssueComments(request), isCurrent, setComments)
    }
    void load()

    const cardOf = (board: Parameters<typeof findIssue>[0]) => findIssue(board, String(issueNumber))?.item
    const stop = useBoardStore.subscribe((board, before) => {
      const isFetched = before.loading && !board.loading
      if (isFetched || cardOf(board) !== cardOf(before)) void load()
    })
    return () => {
      stop()
      turn++
    }
  }, [trackerParams, issueNumber])

  return { issue, comments }
}

/** Stores the request's outcome unless a newer request has started. Returns whether it stored a value. */
async function keepAnswer<T>(
  request: Promise<T>,
  isCurrent: () => boolean,
  set: (change: (before: Answer<T>) => Answer<T>) => void,
): Promise<boolean> {
  try {
    const value = await request
    if (!isCurrent()) return false
    // The same object again, or a long discussion would be rendered anew after every refresh of the board.
    set((before) => (isSame(before, value) ? before : { kind: 'loaded', value }))
    return true
  } catch (error) {
    const failed = { kind: 'failed', reason: errorMessageOf(error) } as const
    // A failed refresh keeps the content that is already shown.
    if (isCurrent()) set((before) => (before.kind === 'loaded' ? before : failed))
    return false
  }
}

function isSame<T>(before: Answer<T>, value: T): boolean {
  return before.kind === 'loaded' && JSON.stringify(before.value) === JSON.stringify(value)
}
