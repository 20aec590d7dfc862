import { useBoardStore, useSettingsStore, useSettledBoardError } from '@ui/project'
import { Banner } from '@ui/shell'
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
