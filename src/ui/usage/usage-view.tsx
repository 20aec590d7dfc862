import { lazyComponent } from '@ui/shell'
import { useEffect, useMemo } from 'react'
import { useDateRange } from './date-range'
import { loadUsage, resetToTable, triggerRefresh, useUsageStore } from './usage-store'

// Its code loads while the main process is answering the first queries.
const UsageContent = lazyComponent(() => import('./usage-content'))

/** The cost of a project's agents. The view keeps its figures while hidden, and loads only while visible. */
export function UsageView({ visible, repositoryWindowId }: { visible: boolean; repositoryWindowId: string }) {
  const { preset, dateMin, dateMax } = useDateRange()
  const query = useMemo(() => ({ dateMin, dateMax, repositoryWindowId }), [dateMin, dateMax, repositoryWindowId])
  const refreshKey = useUsageStore((state) => state.refreshKey)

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

  return <UsageContent visible={visible} query={query} />
}
