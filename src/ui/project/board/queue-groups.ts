import type { BoardItem, TrackerParams } from '@shared/issues'
import type { WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { statusNames } from '@shared/workflow-statuses'

export type QueueGroupKey = 'worker' | 'in_progress' | 'reviewer' | 'human-review' | 'done'

/** One column of the board. */
export interface QueueGroup {
  key: QueueGroupKey
  displayName: string
  /** Empty when none of its statuses has one. */
  color: string
  statusNames: string[]
}

/** The status in which each role works on an issue. */
export interface RoleHomeStatuses {
  worker?: string
  reviewer?: string
}

const QUEUE_GROUP_ORDER = [
  { key: 'worker', displayName: 'To Do' },
  { key: 'in_progress', displayName: 'Work in Progress' },
  { key: 'reviewer', displayName: 'AI Review' },
  { key: 'human-review', displayName: 'Ready for Review' },
] as const satisfies Pick<QueueGroup, 'key' | 'displayName'>[]

export function buildQueueGroups({ statuses, queue }: WorkflowSchema): QueueGroup[] {
  const byId = new Map(statuses.map((status) => [status.id, status]))
  const grouped = new Set<string>()
  const groups: QueueGroup[] = []
  for (const column of QUEUE_GROUP_ORDER) {
    const members = (queue[column.key]?.entries ?? []).flatMap(({ status }) => byId.get(status) ?? [])
    if (members.length === 0) continue
    for (const { id } of members) grouped.add(id)
    groups.push({
      ...column,
      color: members.find(({ color }) => color)?.color ?? '',
      statusNames: members.map(({ name }) => name),
    })
  }

  const done = byId.get('done')
  if (done && !grouped.has('done')) {
    groups.push({ key: 'done', displayName: 'Done', color: done.color, statusNames: [done.name] })
  }
  return groups
}

export function buildRoleHomeStatuses(workflow: WorkflowSchema): RoleHomeStatuses {
  const names = statusNames(workflow)
  const first = (queue: string) => names.get(workflow.queue[queue]?.entries[0]?.status ?? '')
  const worker = first('in_progress')
  const reviewer = first('reviewer')
  return { ...(worker && { worker }), ...(reviewer && { reviewer }) }
}

/** Also places an issue whose status no column has, as after a change of the workflow: it is shown in the first one. */
export function columnFinder(groups: QueueGroup[]): (status: string) => QueueGroupKey | undefined {
  const columns = groupsByStatus(groups)
  const first = groups.find(({ key }) => key !== 'done')?.key
  return (status) => columns.get(status) ?? first
}

/** The column of each status name. */
export function groupsByStatus(groups: QueueGroup[]): Map<string, QueueGroupKey> {
  return new Map(groups.flatMap(({ key, statusNames }) => statusNames.map((name) => [name, key])))
}

interface CountedBoard {
  items: BoardItem[]
  epics: BoardItem[]
  queueGroups: QueueGroup[]
  trackerParams: TrackerParams | null
}

export function computeQueueGroupCounts(board: CountedBoard): Partial<Record<QueueGroupKey, number>> {
  const counts: Partial<Record<QueueGroupKey, number>> = {}
  for (const { key } of board.queueGroups) counts[key] = 0
  const count = (key: QueueGroupKey | undefined) => {
    const before = key && counts[key]
    if (before !== undefined) counts[key as QueueGroupKey] = before + 1
  }

  const groups = groupsByStatus(board.queueGroups)
  const columnOf = columnFinder(board.queueGroups)
  const label = board.trackerParams?.label
  for (const { status, labels } of [...board.items, ...board.epics]) {
    const isQueued = groups.get(status) === 'worker' && label && labels.includes(label)
    count(isQueued ? 'in_progress' : columnOf(status))
  }
  return counts
}
