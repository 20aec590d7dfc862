import { createStore } from '@ui/shell'
import { useTabs } from './tabs-store'

/** The views that show no tab. */
export type NamedView = 'new-agent' | 'tasks' | 'usage' | 'workflow-editor' | `epic-${number}`

/** A named view, or the id of the active tab. */
type ActiveView = NamedView | (string & {})

interface ViewState {
  activeView: ActiveView
  /** The workflow editor has unsaved changes. */
  workflowDirty: boolean
  /** The view that the user has chosen. Set only while the Unsaved Changes dialog asks. */
  unsavedChangesTarget: ActiveView | null
  /** The number of the issue whose details are open on the board. */
  selectedIssue: string | null
  /** Increases each time the New Task view opens, so that the launcher starts afresh. */
  launcherKey: number
  /** Increases each time the launcher should take the keyboard focus. */
  focusRequested: number
  /** Increases each time the user opens New Task or writes there, and not when it shows because a tab has closed. */
  newTaskUses: number
}

export const useViewStore = createStore<ViewState>(() => ({
  activeView: 'new-agent',
  workflowDirty: false,
  unsavedChangesTarget: null,
  selectedIssue: null,
  launcherKey: 0,
  focusRequested: 0,
  newTaskUses: 0,
}))

function isNamedView(view: ActiveView): view is NamedView {
  return ['new-agent', 'tasks', 'usage', 'workflow-editor'].includes(view) || view.startsWith('epic-')
}

/**
 * Shows a view or a tab, and keeps the active tab in step with it. With unsaved changes in the workflow editor, it
 * opens the Unsaved Changes dialog instead.
 */
export function setActiveView(view: ActiveView): void {
  const { activeView, workflowDirty, launcherKey } = useViewStore.getState()
  if (activeView === 'workflow-editor' && view !== activeView && workflowDirty) {
    useViewStore.setState({ unsavedChangesTarget: view })
    return
  }
  if (isNamedView(view)) useTabs.setState({ activeTabId: '', activeSubtabId: null })
  else if (useTabs.getState().activeTabId !== view) useTabs.setState({ activeTabId: view, activeSubtabId: null })
  const opensLauncher = view === 'new-agent' && activeView !== view
  useViewStore.setState({ activeView: view, launcherKey: opensLauncher ? launcherKey + 1 : launcherKey })
}

/** Deselects the active tab and sub-tab. When the window was showing that tab, it shows New Task. */
export function clearActiveTab(): void {
  const { activeView } = useViewStore.getState()
  setActiveView(isNamedView(activeView) ? activeView : 'new-agent')
}

export function clearActiveSubtab(): void {
  useTabs.setState({ activeSubtabId: null })
}

/** Opens New Task, or focuses its text box when it is open already. */
export function requestNewAgent(): void {
  noteNewTaskUse()
  const { activeView, focusRequested } = useViewStore.getState()
  if (activeView === 'new-agent') useViewStore.setState({ focusRequested: focusRequested + 1 })
  else setActiveView('new-agent')
}

export function noteNewTaskUse(): void {
  useViewStore.setState(({ newTaskUses }) => ({ newTaskUses: newTaskUses + 1 }))
}

export function selectIssue(selectedIssue: string | null): void {
  useViewStore.setState({ selectedIssue })
}

/** "Keep Editing" in the Unsaved Changes dialog. */
export function keepEditing(): void {
  useViewStore.setState({ unsavedChangesTarget: null })
}

/** "Discard" in the Unsaved Changes dialog: marks the editor clean and goes where the user wanted to. */
export function discardAndLeaveEditor(): void {
  const target = useViewStore.getState().unsavedChangesTarget
  useViewStore.setState({ unsavedChangesTarget: null, workflowDirty: false })
  if (!target) return
  const exists = isNamedView(target) || useTabs.getState().tabs.some(({ id }) => id === target)
  setActiveView(exists ? target : 'new-agent')
}
