import type { RepositoryReadiness } from '@ui/project'
import type { ActiveView } from '@ui/session/tabs'
import { type LucideIcon, SquareKanban } from 'lucide-react'
import type { ComponentType } from 'react'
import { TasksControls } from './tasks-controls'
import { TasksPane } from './tasks-pane'

interface ProjectView {
  key: ActiveView
  /** In the sidebar and in the title bar. */
  name: string
  Icon: LucideIcon
  /** What stands at the right of the title bar. */
  Controls: ComponentType
  Pane: ComponentType<{ readiness: RepositoryReadiness }>
  /** By which the product tour finds the view's row in the sidebar. */
  tourMark?: string
}

/** The views of a project's window, in the order of the sidebar. */
export const views: ProjectView[] = [
  {
    key: 'tasks',
    name: 'Board',
    Icon: SquareKanban,
    Controls: TasksControls,
    Pane: TasksPane,
    tourMark: 'tab-bar-item-primary',
  },
]
