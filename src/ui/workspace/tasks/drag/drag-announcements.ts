import type { Active, Announcements, Over, ScreenReaderInstructions } from '@dnd-kit/core'
import { QUEUE_GROUP_ORDER } from '../../board/queue-groups'
import type { TaskDragData } from './decide-drop'
import { dropTargetOf } from './drop-target'

export const dragInstructions: ScreenReaderInstructions = {
  draggable: 'To move the issue, press Space, then the arrow keys, and Space again to drop it. Escape puts it back.',
}

export const announceDrag: Announcements = {
  onDragStart: ({ active }) => `Picked up ${titleOf(active)}.`,
  onDragOver: ({ over }) => (over ? `Over ${placeOf(over)}.` : 'Over no place to drop it.'),
  onDragEnd: ({ active, over }) =>
    over ? `Dropped ${titleOf(active)} on ${placeOf(over)}.` : `${titleOf(active)} is back in its place.`,
  onDragCancel: ({ active }) => `${titleOf(active)} is back in its place.`,
}

const titleOf = ({ data }: Active) => (data.current as TaskDragData).title

function placeOf(over: Over): string {
  const target = dropTargetOf(over)
  if ('card' in target) return target.card.title
  return QUEUE_GROUP_ORDER.find(({ key }) => key === target.column)?.displayName ?? 'Done'
}
