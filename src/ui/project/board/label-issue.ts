import type { BoardLists } from './move-issue'

/** Appends the labels to the issue. Returns the same board when it has them all. */
export function labelIssue(board: BoardLists, issueNumber: string, labels: string[]): BoardLists {
  return relabel(board, issueNumber, (before) => [...new Set([...before, ...labels])])
}

export function unlabelIssue(board: BoardLists, issueNumber: string, labels: string[]): BoardLists {
  return relabel(board, issueNumber, (before) => before.filter((label) => !labels.includes(label)))
}

function relabel(board: BoardLists, issueNumber: string, change: (labels: string[]) => string[]): BoardLists {
  const index = board.items.findIndex(({ number }) => String(number) === issueNumber)
  const item = board.items[index]
  const labels = item && change(item.labels)
  if (!item || labels?.length === item.labels.length) return board
  const { epics, doneItems } = board
  return { items: board.items.with(index, { ...item, labels: labels as string[] }), epics, doneItems }
}
