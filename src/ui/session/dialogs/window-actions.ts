import { useBoardStore, useReadinessStore } from '@ui/project'
import { tellFailure } from '@ui/shell'
import { endSession, handleAdminCommand } from '../launch'
import { endSubtabSession, findTab, setActiveView, useTabs } from '../tabs'
import { useSessionDialogs } from './session-dialogs-store'

/** Ends the tab's session, if it has one, and shows New Task. */
function endTabSession({ id }: { id: string }): void {
  if (!findTab(id)?.session) return
  endSession(id)
  setActiveView('new-agent')
}

export function handleEndSessionConfirm(): void {
  useSessionDialogs.setState({ endSessionConfirmOpen: false })
  const { activeTabId, activeSubtabId, subtabSessions } = useTabs.getState()
  if (activeSubtabId && subtabSessions.has(activeSubtabId)) endSubtabSession(activeSubtabId)
  else endTabSession({ id: activeTabId })
}

export function handleCloseWindowCancel(): void {
  useSessionDialogs.setState({ closeWindowSessionNames: null })
}

export function handleCloseWindowConfirm(): void {
  handleCloseWindowCancel()
  WindowBridge.confirmCloseWindow()
}

/** Without its credential the project cannot be used. Agents may be running when the account is removed. */
export function handleCredentialCancel(): void {
  const running = useTabs.getState().tabs.filter(({ session }) => session)
  if (running.length > 0) useSessionDialogs.setState({ closeWindowSessionNames: running.map(({ name }) => name) })
  else WindowBridge.confirmCloseWindow()
}

export function handleOpenTrackerSettings(): void {
  if (useReadinessStore.getState().hasPerRepoToken) useSessionDialogs.setState({ projectSettingsOpen: true })
  else openAccounts(useBoardStore.getState().workflow?.tracker?.provider)
}

export function handleOpenScmSettings(): void {
  openAccounts(useReadinessStore.getState().scmProvider)
}

function openAccounts(provider: string | null | undefined): void {
  const opening = WindowBridge.openSettings('issue-tracker', useTabs.getState().projectId, provider ?? undefined)
  opening.catch(tellFailure('The settings could not be opened'))
}

/** An entry of the project menu. */
export async function handleAdminCommandWrapped(command: string): Promise<void> {
  if (command === 'Project Settings') return useSessionDialogs.setState({ projectSettingsOpen: true })
  const outcome = await handleAdminCommand(command)
  if ('reason' in outcome) tellFailure(`${command} could not be started`)(outcome.reason)
}
