import type { StatusDefinition, WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'

export type BoardStatus = Pick<StatusDefinition, 'id' | 'name' | 'color'>

/** The statuses that a queue names, in the workflow's order; all of them when no queue names any. */
export function buildBoardStatuses({ statuses, queue }: WorkflowSchema): BoardStatus[] {
  const queued = new Set(Object.values(queue).flatMap(({ entries }) => entries.map(({ status }) => status)))
  queued.delete('')
  return queued.size === 0 ? statuses : statuses.filter(({ id }) => queued.has(id))
}
