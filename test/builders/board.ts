/*
 * Builds workflows, board items and agent tabs with usable defaults, so that a test names only the
 * fields it cares about.
 */
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { buildDefaultWorkflow } from '@main/projects/workflow/default-workflow'
import type { BoardItem } from '@shared/issues'
import { RepositoryWindowTabSchema } from '@shared/schema/havrindel/v1/repository_window_pb'
import { type WorkflowSchema, WorkflowSchemaSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { type AgentTab, normalizeTab } from '@ui/project/agent-tab'

/**
 * Leaves only the plain object form, as a finished message could not be spread into the new one.
 */
type WorkflowFields = Exclude<MessageInitShape<typeof WorkflowSchemaSchema>, WorkflowSchema>

/** The tracker, statuses and queues of a new project, in which issues go from "To Do" to "Done". */
export function createWorkflow(fields: WorkflowFields = {}): WorkflowSchema {
  const { tracker, statuses, queue } = buildDefaultWorkflow('shop', 'main')
  // A given field replaces the default as a whole: passing `statuses` drops all default ones.
  return create(WorkflowSchemaSchema, { tracker, statuses, queue, ...fields })
}

export function createBoardItem(number: number, status = 'To Do', fields: Partial<BoardItem> = {}): BoardItem {
  const created_at = '2026-01-01 00:00:00'
  return { number, key: `#${number}`, status, title: `Issue ${number}`, labels: [], created_at, ...fields }
}

/**
 * `fields` come after `normalizeTab`, so they are kept exactly as given.
 */
export function createAgentTab(id: string, role: string, fields: Partial<AgentTab> = {}): AgentTab {
  return { ...normalizeTab(create(RepositoryWindowTabSchema, { id, name: id, role })), ...fields }
}
