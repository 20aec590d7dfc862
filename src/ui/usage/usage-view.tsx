import { Button, Loader } from '@mantine/core'
import { Banner, EmptyState } from '@ui/shell'
import { ChartColumn } from 'lucide-react'
import { useEffect, useMemo } from 'react'
import { UsageDashboard } from './dashboard/usage-dashboard'
import { useDateRange } from './date-range'
import { UsageSessionDetail } from './session/usage-session-detail'
import { loadUsage, resetToTable, triggerRefresh, useUsageStore } from './usage-store'
import styles from './usage-view.module.css'

/** What a project's agents have cost. It keeps its figures while hidden, and loads only while visible. */
export function UsageView({ visible, repositoryWindowId }: { visible: boolean; repositoryWindowId: string }) {
  const { preset, dateMin, dateMax } = useDateRange()
  const query = useMemo(() => ({ dateMin, dateMax, repositoryWindowId }), [dateMin, dateMax, repositoryWindowId])
  const refreshKey = useUsageStore((state) => state.refreshKey)
  const report = useUsageStore((state) => state.report)
  const loadError = useUsageStore((state) => state.loadError)
  const sessionPage = useUsageStore((state) => state.sessionPage)

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new refreshKey asks for a load
  useEffect(() => {
    if (!visible) return
    void loadUsage(query)
    return WindowBridge.onIvraEvent(({ type }) => {
      if (type === 'ivra.v1.sessionIngested') triggerRefresh()
    })
  }, [visible, query, refreshKey])
  // biome-ignore lint/correctness/useExhaustiveDependencies: these changes close the session page
  useEffect(resetToTable, [visible, preset])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another range clears the sort
  useEffect(() => useUsageStore.setState({ sort: undefined }), [query])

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
