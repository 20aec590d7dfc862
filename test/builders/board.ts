import { create, type MessageInitShape } from '@bufbuild/protobuf'
import type { BoardItem } from '@shared/issues'
import { RepositoryWindowTabSchema } from '@shared/schema/havrindel/v1/repository_window_pb'
import { type WorkflowSchema, WorkflowSchemaSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { type AgentTab, normalizeTab } from '@ui/workspace/board/agent-tab'

type WorkflowFields = Exclude<MessageInitShape<typeof WorkflowSchemaSchema>, WorkflowSchema>

/** The statuses and queues of a new project, in which issues go from "To Do" to "Done". */
export function createWorkflow(fields: WorkflowFields = {}): WorkflowSchema {
  const entries = (status: string) => ({ entries: [{ status }] })
  return create(WorkflowSchemaSchema, {
    tracker: { provider: 'local', label: 'ivra' },
    statuses: [
      { id: 'ready', name: 'To Do', color: '#969696' },
      { id: 'in_progress', name: 'In Progress', color: '#3D7BF8' },
      { id: 'in_review', name: 'AI Review', color: '#8b5cf6' },
      { id: 'human_review', name: 'In Review', color: '#22c55e' },
      { id: 'done', name: 'Done', color: '#969696' },
    ],
    queue: {
      worker: entries('ready'),
      reviewer: entries('in_review'),
      'human-review': entries('human_review'),
      in_progress: entries('in_progress'),
    },
    ...fields,
  })
}

export function createBoardItem(number: number, status = 'To Do', fields: Partial<BoardItem> = {}): BoardItem {
  const created_at = '2026-01-01 00:00:00'
  return { number, key: `#${number}`, status, title: `Issue ${number}`, labels: [], created_at, ...fields }
}

export function createAgentTab(id: string, role: string, fields: Partial<AgentTab> = {}): AgentTab {
  return { ...normalizeTab(create(RepositoryWindowTabSchema, { id, name: id, role })), ...fields }
}
