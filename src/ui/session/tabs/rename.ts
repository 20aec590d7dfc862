import { tellFailure } from '@ui/shell'
import { patchSubtab } from './subtabs'
import { useTabDialogs } from './tab-dialogs-store'
import { tabCalls } from './tab-records'
import { findSubtab, findTab, patchTab, useTabs } from './tabs-store'

interface Named {
  id: string
  name: string
}

export function handleStartRename({ id, name }: Named): void {
  useTabDialogs.setState({ editingTabId: id, editingSubtabId: null, renameValue: name, renameError: '' })
}

export function handleStartSubtabRename({ id, name }: Named): void {
  useTabDialogs.setState({ editingTabId: null, editingSubtabId: id, renameValue: name, renameError: '' })
}

/** Also clears the error. */
export function setRenameValue(renameValue: string): void {
  useTabDialogs.setState({ renameValue, renameError: '' })
}

/** For tabs and sub-tabs alike. */
export function handleCancelRename(): void {
  useTabDialogs.setState({ editingTabId: null, editingSubtabId: null, renameValue: '', renameError: '' })
}

export async function handleSaveRename(): Promise<void> {
  const { projectId, tabs } = useTabs.getState()
  const tab = findTab(useTabDialogs.getState().editingTabId ?? '')
  if (!tab) return handleCancelRename()
  const name = acceptName(tab, tabs)
  if (!name) return
  patchTab(tab.id, { name })
  try {
    const renamed = await tabCalls.renameTab({ repositoryWindowId: projectId, tabId: tab.id, name })
    if (renamed.tab) patchTab(tab.id, { name: renamed.tab.name })
    if (useTabDialogs.getState().editingTabId === tab.id) handleCancelRename()
  } catch (error) {
    if (findTab(tab.id)?.name === name) patchTab(tab.id, { name: tab.name })
    useTabDialogs.setState({ renameError: (error as Error).message || 'Rename failed.' })
  }
}

export async function handleSaveSubtabRename(): Promise<void> {
  const found = findSubtab(useTabDialogs.getState().editingSubtabId ?? '')
  if (!found) return handleCancelRename()
  const { subtab, parentTab } = found
  const name = acceptName(subtab, parentTab.subtabs)
  if (!name) return
  handleCancelRename()
  patchSubtab(subtab.id, { name })
  // The record of a terminal that has exited is already deleted.
  if (subtab.hasExited) return
  const renamed = await tabCalls
    .renameSubtab({ subtabId: subtab.id, name })
    .catch(tellFailure('The terminal could not be renamed'))
  if (findSubtab(subtab.id)?.subtab.name === name) patchSubtab(subtab.id, { name: (renamed?.subtab ?? subtab).name })
}

/** The typed name when it can be saved. Otherwise the dialog shows why not, or closes because nothing changed. */
function acceptName(renamed: Named, siblings: Named[]): string | undefined {
  const name = useTabDialogs.getState().renameValue.trim()
  const renameError = nameError(
    name,
    siblings.filter(({ id }) => id !== renamed.id),
  )
  if (name === renamed.name) handleCancelRename()
  else if (renameError) useTabDialogs.setState({ renameError })
  else return name
}

function nameError(name: string, others: Named[]): string | undefined {
  if (!name) return 'Name is required.'
  if (!/[a-z0-9]/i.test(name)) return 'Name must contain at least one letter or number.'
  return others.some((other) => other.name === name) ? `"${name}" is already in use.` : undefined
}
