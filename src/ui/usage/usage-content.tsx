/*
 * Chooses what the usage view shows from three values in the usage store: the open session page,
 * the load error and the last report. The error banner can stand above the dashboard, since a
 * failed load keeps the earlier report. The loader needs both report and error to be missing, so a
 * later refresh does not replace the table with it.
 */
import { Button, Loader } from '@mantine/core'
import { Banner, EmptyState } from '@ui/shell'
import { ChartColumn } from 'lucide-react'
import { UsageDashboard } from './dashboard/usage-dashboard'
import { UsageSessionDetail } from './session/usage-session-detail'
import styles from './usage-content.module.css'
import { triggerRefresh, type UsageQuery, useUsageStore } from './usage-store'

export default function UsageContent({ visible, query }: { visible: boolean; query: UsageQuery }) {
  const report = useUsageStore((state) => state.report)
  const loadError = useUsageStore((state) => state.loadError)
  const sessionPage = useUsageStore((state) => state.sessionPage)
  // A report without rows gives the empty state and one with rows the dashboard. While there is no
  // report, neither condition holds, so "no data" is not claimed before a load has succeeded.
  return (
    <>
      {sessionPage && <UsageSessionDetail {...sessionPage} />}
      {/* Stays mounted under the session page, so that the table keeps its scroll position. */}
      <div className={styles.view} hidden={!!sessionPage}>
        {loadError && (
          <Banner
            tone="danger"
            title="The usage could not be loaded"
            className={styles.error}
            actions={
              <Button variant="default" size="compact-sm" onClick={triggerRefresh}>
                Retry
              </Button>
            }
          >
            {loadError}
          </Banner>
        )}
        {!report && !loadError && visible && <Loader size="sm" m="auto" aria-label="Loading usage" />}
        {report?.summary.rows.length === 0 && (
          <EmptyState
            icon={ChartColumn}
            title="No usage data for this period."
            description="Tokens, cost and time appear here once agents have worked on this project."
          />
        )}
        {report && report.summary.rows.length > 0 && <UsageDashboard report={report} query={query} />}
      </div>
    </>
  )
}
