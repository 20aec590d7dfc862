import { useBoardStore, useSettingsStore, useSettledBoardError } from '@ui/project'
import { useTabs } from '@ui/session/tabs'
import { Banner } from '@ui/shell'
import styles from './dispatch-problem.module.css'

/** Says why agents are missing, or why they are idle although issues are queued, as at the tracker's rate limit. */
export function DispatchProblem() {
  const problem = useBoardStore((board) => board.dispatchProblem)
  const boardError = useSettledBoardError()
  const isContinuous = useSettingsStore(({ repo }) => repo?.continuousWork ?? false)
  const missingReason = useTabs(({ missingReason }) => missingReason)
  const reason = missingReason ?? problem ?? (isContinuous ? boardError : null)
  if (!reason) return null
  const title = missingReason ? 'Agents could not be created' : 'Agents get no new issues'
  return (
    <Banner tone="warning" title={title} className={styles.problem}>
      <div className={styles.reason} title={reason}>
        {reason}
      </div>
    </Banner>
  )
}
