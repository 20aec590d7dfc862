import { formatIssueKey } from '@shared/trackers'
import { moveIssueWithComment, reorderIssueOptimistic, useBoardStore } from '@ui/project'
import { tellFailure } from '@ui/shell'
import type { TaskActions } from '../tasks-context'
import { type DropTarget, decideDrop, type TaskDragData } from './decide-drop'

/** Resolves once the tracker has answered. A refusal puts the card back and shows the reason. */
export async function handleTaskDrop(
  dragged: TaskDragData,
  target: DropTarget,
  onDispatchIssue: TaskActions['onDispatchIssue'],
): Promise<void> {
  const { items, queueGroups, trackerParams } = useBoardStore.getState()
  const { issueNumber, title } = dragged
  const drop = decideDrop(dragged, target)
  try {
    if (drop?.kind === 'dispatch') await onDispatchIssue(issueNumber, title, drop.role)
    if (drop?.kind === 'move') {
      const status = queueGroups.find(({ key }) => key === drop.to)?.statusNames[0]
      if (status) await moveIssueWithComment(issueNumber, status)
    }
    if (drop?.kind === 'reorder') {
      const index = items.findIndex(({ number }) => number === drop.placeOf)
      if (index >= 0) await reorderIssueOptimistic(issueNumber, index)
    }
  } catch (error) {
    tellFailure(`${formatIssueKey(issueNumber, trackerParams)} could not be moved`)(error)
  }
}
