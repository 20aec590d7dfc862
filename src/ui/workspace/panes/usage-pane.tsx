import { useTabs, useViewStore } from '@ui/session/tabs'
import { UsageView } from '@ui/usage'

export function UsagePane() {
  const projectId = useTabs((state) => state.projectId)
  const isActive = useViewStore(({ activeView }) => activeView === 'usage')
  return <UsageView visible={isActive} repositoryWindowId={projectId} />
}
