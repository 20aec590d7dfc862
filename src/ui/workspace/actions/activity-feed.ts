import { useBoardStore, useSettingsStore } from '@ui/project'
import { tellFailure } from '@ui/shell'

export function toggleActivityFeed(): void {
  const { repo, setSidebarVisibility } = useSettingsStore.getState()
  setSidebarVisibility(!repo?.activitySidebarVisible).catch(tellFailure('The activity feed could not be switched'))
}

/** There is a feed once the project has had an issue. */
export function useHasActivityFeed(): boolean {
  const hasIssues = useBoardStore(({ items, doneItems }) => items.length + doneItems.length > 0)
  return useSettingsStore(({ repo }) => Boolean(repo && (hasIssues || repo.hasEverCreatedIssue)))
}

export function useIsActivityFeedShown(): boolean {
  const isOn = useSettingsStore(({ repo }) => repo?.activitySidebarVisible ?? false)
  return useHasActivityFeed() && isOn
}
