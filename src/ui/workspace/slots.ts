import type { ComponentType } from 'react'

/** Components that have a fixed place in the workspace. The controls that lead to one appear once it is listed here. */
interface Slots {
  /** One per sub-tab, mounted as long as the sub-tab exists. Brings the terminal buttons. */
  SubtabPane?: ComponentType<{ subtabId: string; isActive: boolean }>
  /** In the control bars, after the terminal button. */
  RunConfigLauncher?: ComponentType<{ parentTabId: string; tooltip: string; disabled?: boolean }>
  /** Opens on `projectSettingsOpen` of `useSessionDialogs`. Brings the "Project Settings" entry. */
  ProjectSettingsModal?: ComponentType
  /** The view "workflow-editor". Brings the "Customize Ivra" tile of New Task. */
  WorkflowEditor?: { Pane: ComponentType; Controls: ComponentType }
}

export const slots: Slots = {}
