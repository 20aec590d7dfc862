import type { CustomWorkflowSchema, WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import type { IvraEventType } from '@shared/tab-event-bodies'
import { useIvraCapabilitiesStore } from '@ui/shell'
import { useCustomWorkflowStore } from '../custom-workflow-store'
import { useSettingsStore } from '../settings-store'
import { useBoardStore } from './board-store'
import { findIssue } from './move-issue'
import { refreshBoard } from './refresh-board'

/** Applies the board changes that agents and other windows announce. Returns its stop. */
export function followBoardEvents(): () => void {
  return WindowBridge.onIvraEvent(({ type, body }) => handlers[type as IvraEventType]?.(body))
}

type Handler = (body: Record<string, unknown>) => void

/** Agents can send events of their own, so a body's fields may have any type. */
const handlers: Partial<Record<IvraEventType, Handler>> = {
  'ivra.v1.boardChanged': () => void refetch(),

  'ivra.v1.issueStatusChanged'({ items }) {
    if (!Array.isArray(items)) return
    for (const { issueNumber, newStatus } of items) {
      const board = useBoardStore.getState()
      board.moveItem(String(issueNumber), newStatus)
      // It comes from a status that the board does not show.
      if (!findIssue(board, String(issueNumber))) void refetch()
    }
  },

  'ivra.v1.issueLabeled'({ issueNumber, labels }) {
    if (typeof issueNumber !== 'number' || !Array.isArray(labels)) return
    useBoardStore.getState().addIssueLabel(String(issueNumber), labels)
  },

  'ivra.v1.workflowReloaded'({ workflow, customWorkflows, repositoryWindowId }) {
    // Without a window of the project, its events go to all windows.
    if (repositoryWindowId !== useSettingsStore.getState().repoId) return
    if (workflow) useBoardStore.getState().setWorkflow(workflow as WorkflowSchema, repositoryWindowId as string)
    if (customWorkflows) {
      useCustomWorkflowStore.getState().setCustomWorkflows(customWorkflows as CustomWorkflowSchema)
    }
    void useIvraCapabilitiesStore.getState().refreshCapabilityLevel()
  },
}

let isFetching = false
let isOutdated = false

/** An agent that creates twenty issues in a row must not have the board fetched twenty times at once. */
async function refetch(): Promise<void> {
  isOutdated = true
  if (isFetching) return
  isFetching = true
  while (isOutdated) {
    isOutdated = false
    await refreshBoard()
  }
  isFetching = false
}
