import { type PersistentRole, pickAgentNames } from '@shared/tab-names'
import { useSettingsStore } from '@ui/project'
import { patchTab, refreshTabs, tabCalls, useTabs } from '@ui/session/tabs'
import { tellFailure } from '@ui/shell'

export const MAX_TAB_NAME_LENGTH = 25

let lastCreation = Promise.resolve()

/** Adds a worker or reviewer. Requests run one after another, because two at once would pick the same name. */
export function createOnDemandTab(role: PersistentRole): Promise<void> {
  lastCreation = lastCreation.then(() => createTab(role)).catch(tellFailure(`The ${role} could not be added`))
  return lastCreation
}

/** Answers the error text when the name is refused. */
export async function handleRenameTab(tabId: string, name: string): Promise<string | undefined> {
  try {
    const { tab } = await tabCalls.renameTab({ repositoryWindowId: useTabs.getState().projectId, tabId, name })
    if (!tab) patchTab(tabId, { name })
    else patchTab(tabId, { name: tab.name, baseBranch: tab.baseBranch, worktreePath: tab.worktreePath })
  } catch (error) {
    return (error as Error).message || 'Rename failed.'
  }
}

async function createTab(role: PersistentRole): Promise<void> {
  const { projectId, tabs } = useTabs.getState()
  const chosen = useSettingsStore.getState().global?.persistentTabNamingStrategy ?? ''
  const strategy = ['human', 'nerdy', 'fun'].includes(chosen) ? chosen : 'standard'
  const namesInUse = tabs.map(({ name }) => name)
  const [name] = pickAgentNames(strategy, role, 1, namesInUse)
  await tabCalls.createTab({ repositoryWindowId: projectId, name, role })
  await refreshTabs()
}
