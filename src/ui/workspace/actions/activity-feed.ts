import { useBoardStore, useSettingsStore } from '@ui/project'
import { tellFailure } from '@ui/shell'

export function toggleActivityFeed(): void {
  const { repo, setSidebarVisibility } = useSettingsStore.getState()
  setSidebarVisibility(!repo?.activitySidebarVisible).catch(tellFailure('The activity feed could not be switched'))
}

/** The feed stays hidden until the project has had an issue. */
export function useIsActivityFeedShown(): boolean {
  const hasIssues = useBoardStore(({ items, doneItems }) => items.length + doneItems.length > 0)
  return useSettingsStore(({ repo }) =>
    Boolean(repo?.activitySidebarVisible && (hasIssues || repo.hasEverCreatedIssue)),
  )
}
