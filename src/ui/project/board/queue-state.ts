import type { BoardItem } from '@shared/issues'
import type { WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { resolveRoleStatusDisplayNames } from '@shared/workflow-statuses'
import type { InflightEntry } from './inflight'

export interface QueueItem {
  /** The issue number as text. */
  id: string
  title: string
}

interface QueuedBoard {
  workflow: WorkflowSchema | null
  items: BoardItem[]
  workerInflight: ReadonlyMap<string, InflightEntry>
}

/** The issues that wait in each of the workflow's queues. */
export function computeQueueState({ workflow, items, workerInflight }: QueuedBoard): Record<string, QueueItem[]> {
  if (!workflow) return {}
  const waiting = new Map<string, QueueItem[]>()
  for (const { number, status, title } of items) {
    const id = String(number)
    if (workerInflight.has(id)) continue
    const inStatus = waiting.get(status)
    if (inStatus) inStatus.push({ id, title })
    else waiting.set(status, [{ id, title }])
  }
  return Object.fromEntries(
    Object.keys(workflow.queue).map((key) => [
      key,
      resolveRoleStatusDisplayNames(workflow, key).flatMap((status) => waiting.get(status) ?? []),
    ]),
  )
}
