import type { BoardItem } from '@shared/issues'
import type { WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { resolveRoleStatusDisplayNames } from '@shared/workflow-statuses'
import type { AgentTab } from '../agent-tab'

export interface QueueItem {
  /** The issue number as text. */
  id: string
  title: string
}

interface QueuedBoard {
  workflow: WorkflowSchema | null
  items: BoardItem[]
}

/** The issues that wait in each of the workflow's queues, without those that an agent has taken from it. */
export function computeQueueState(
  { workflow, items }: QueuedBoard,
  takers: ReadonlyMap<number, AgentTab>,
): Record<string, QueueItem[]> {
  if (!workflow) return {}
  const waiting = new Map<string, QueueItem[]>()
  for (const { number, status, title } of items) {
    const id = String(number)
    const inStatus = waiting.get(status)
    if (inStatus) inStatus.push({ id, title })
    else waiting.set(status, [{ id, title }])
  }
  return Object.fromEntries(
    Object.keys(workflow.queue).map((key) => [
      key,
      resolveRoleStatusDisplayNames(workflow, key)
        .flatMap((status) => waiting.get(status) ?? [])
        // A reviewer that has passed its issue on to a person still has it for a moment.
        .filter(({ id }) => key === 'human-review' || !takers.has(Number(id))),
    ]),
  )
}
