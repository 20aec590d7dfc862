import { type NamedView, requestNewAgent, setActiveView } from '@ui/session/tabs'
import { resetToTable, UsageHeader } from '@ui/usage'
import { ChartColumn, type LucideIcon, SquareKanban, SquarePen } from 'lucide-react'
import type { ComponentType } from 'react'
import { TasksControls } from './header/tasks-controls'
import { NewTaskPane } from './panes/new-task-pane'
import { TasksPane } from './panes/tasks-pane'
import { UsagePane } from './panes/usage-pane'
import { WorkflowEditorPane } from './panes/workflow-editor-pane'
import { SaveTemplatesButton } from './workflow-editor/save-templates'

interface ProjectView {
  key: NamedView
  /** In the title bar and the sidebar. */
  name: string
  /** Stays mounted while another view is shown. */
  Pane: ComponentType
  /** At the right of the title bar. */
  Controls?: ComponentType
  row?: SidebarRow
}

interface SidebarRow {
  Icon: LucideIcon
  /** For the shortcuts that step through the sidebar. */
  navKey: 'new-task' | 'board' | 'usage'
  open(): void
  shortcut?: string
  /** The class by which the product tour finds the row. */
  tourMark?: string
}

/** The views that show no tab, in the order of the sidebar. */
export const views: ProjectView[] = [
  {
    key: 'new-agent',
    name: 'New Task',
    Pane: NewTaskPane,
    row: {
      Icon: SquarePen,
      navKey: 'new-task',
      open: requestNewAgent,
      shortcut: WindowBridge.platform === 'darwin' ? '⌘N' : 'Ctrl+N',
    },
  },
  {
    key: 'tasks',
    name: 'Board',
    Pane: TasksPane,
    Controls: TasksControls,
    row: { Icon: SquareKanban, navKey: 'board', open: () => setActiveView('tasks'), tourMark: 'tab-bar-item-primary' },
  },
  {
    key: 'usage',
    name: 'Usage',
    Pane: UsagePane,
    Controls: UsageHeader,
    row: {
      Icon: ChartColumn,
      navKey: 'usage',
      open() {
        resetToTable()
        setActiveView('usage')
      },
    },
  },
  { key: 'workflow-editor', name: 'Workflow Editor', Pane: WorkflowEditorPane, Controls: SaveTemplatesButton },
]

/** The epic's number when the view shows one. */
export function epicNumberOf(view: string): number | undefined {
  return view.startsWith('epic-') ? Number(view.slice('epic-'.length)) : undefined
}
