import { useReadinessStore } from '@ui/project'
import { Banner } from '@ui/shell'

/** Shown for example while a branch is checked out that is older than the project's set-up. */
export function MissingWorkflowBanner() {
  const isMissing = useReadinessStore(({ isWorkflowMissing }) => isWorkflowMissing)
  if (!isMissing) return null
  return (
    <Banner flush onDismiss={() => useReadinessStore.setState({ isWorkflowMissing: false })}>
      The project's folder has no .ivra/workflows.json at the moment. Until it has one again, Ivra goes on with the last
      one that it read.
    </Banner>
  )
}
