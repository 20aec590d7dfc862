import { useBoardStore, useSettingsStore } from '@ui/project'
import { Banner } from '@ui/shell'
import { useState } from 'react'
import styles from './dispatch-problem.module.css'

/** Says why queued issues wait although agents are idle, for example because of the tracker's rate limit. */
export function DispatchProblem() {
  const problem = useBoardStore((board) => board.dispatchProblem)
  const boardError = useSettledBoardError()
  const isContinuous = useSettingsStore(({ repo }) => repo?.continuousWork ?? false)
  const reason = problem ?? (isContinuous ? boardError : null)
  if (!reason) return null
  return (
    <Banner tone="warning" title="Agents get no new issues" className={styles.problem}>
      <div className={styles.reason} title={reason}>
        {reason}
      </div>
    </Banner>
  )
}

/** Keeps the last error during the next fetch, so that the notice does not flicker every minute. */
function useSettledBoardError(): string | null {
  const error = useBoardStore((board) => board.error)
  const isLoading = useBoardStore((board) => board.loading)
  const [settled, setSettled] = useState(error)
  if (!isLoading && settled !== error) setSettled(error)
  return settled
}
