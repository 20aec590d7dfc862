import type { BoardItem } from '@shared/issues'
import type { WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import type { BoardStatus } from './board-statuses'
import { rankOf } from './rank'

/** An issue is in at most one of these lists. */
export interface BoardLists {
  /** Open issues, and epics that wait for a human review. */
  items: BoardItem[]
  epics: BoardItem[]
  doneItems: BoardItem[]
}

export interface StatusContext {
  workflow: WorkflowSchema | null
  boardStatuses: BoardStatus[]
}

/** Moves the issue to the list of its new status. Returns the same lists when nothing changes. */
export function moveIssue(board: BoardLists & StatusContext, issueNumber: string, status: string): BoardLists {
  const found = findIssue(board, issueNumber)
  if (!found) return board

  const moved = { ...found.item, status }
  const isDone = status === nameOfStatus(board.workflow, 'done')
  const target = isDone ? 'doneItems' : listOf(moved, board.workflow)
  if (found.list === target && found.item.status === status) return board

  const lists = {
    items: without(board.items, moved.number),
    epics: without(board.epics, moved.number),
    doneItems: without(board.doneItems, moved.number),
  }
  const place = board[target].findIndex(({ number }) => number === moved.number)
  if (isDone) lists.doneItems = lists.doneItems.toSpliced(Math.max(place, 0), 0, moved)
  else if (board.boardStatuses.some(({ name }) => name === status)) {
    // Only the local tracker lists done issues, and a reopened one returns to the position of its rank.
    const next = found.list === 'doneItems' ? lists[target].findIndex((item) => rankOf(item) > rankOf(moved)) : place
    lists[target] = lists[target].toSpliced(next === -1 ? lists[target].length : next, 0, moved)
  }
  return lists
}

/** The list for an issue that is not done. */
export function listOf(item: BoardItem, workflow: WorkflowSchema | null): 'items' | 'epics' {
  const isEpic = item.issuetype?.toLowerCase() === 'epic'
  return isEpic && item.status !== nameOfStatus(workflow, 'human_review') ? 'epics' : 'items'
}

export function findIssue(
  lists: BoardLists,
  issueNumber: string,
): { list: keyof BoardLists; item: BoardItem } | undefined {
  for (const list of ['items', 'epics', 'doneItems'] as const) {
    const item = lists[list].find(({ number }) => String(number) === issueNumber)
    if (item) return { list, item }
  }
  return undefined
}

export function nameOfStatus(workflow: WorkflowSchema | null, id: string): string | undefined {
  return workflow?.statuses.find((status) => status.id === id)?.name
}

function without(list: BoardItem[], issueNumber: number): BoardItem[] {
  return list.some(({ number }) => number === issueNumber) ? list.filter(({ number }) => number !== issueNumber) : list
}
