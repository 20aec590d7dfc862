import type { ComponentType } from 'react'

/** Components that have a fixed place in the workspace. The controls that lead to one appear once it is listed here. */
interface Slots {
  /** The view "workflow-editor". Brings the "Customize Ivra" tile of New Task. */
  WorkflowEditor?: { Pane: ComponentType; Controls: ComponentType }
}

export const slots: Slots = {}
