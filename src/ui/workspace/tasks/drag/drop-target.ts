import {
  type CollisionDetection,
  closestCenter,
  type DroppableContainer,
  type KeyboardCoordinateGetter,
  type Over,
} from '@dnd-kit/core'
import type { QueueGroupKey } from '../../board/queue-groups'
import { nearestBox, SIDE_OF_KEY } from '../nearest-box'
import { type DropTarget, decideDrop, type TaskDragData } from './decide-drop'

/** Columns and cards that a card can be dropped on; those of columns have ids such as "drop-done". */
export const dropZoneId = (column: QueueGroupKey) => `drop-${column}`
const isDropZone = ({ id }: Pick<DroppableContainer, 'id'>) => String(id).startsWith('drop-')

export function dropTargetOf({ id, data }: Pick<Over | DroppableContainer, 'id' | 'data'>): DropTarget {
  return isDropZone({ id })
    ? { column: String(id).slice('drop-'.length) as QueueGroupKey }
    : { card: data.current as TaskDragData }
}

/** The column under the card decides, and in the card's own column the nearest place. */
export const boardCollisionDetection: CollisionDetection = (scene) => {
  const { active, collisionRect, pointerCoordinates, droppableContainers, droppableRects } = scene
  const { x, y } = pointerCoordinates ?? {
    x: collisionRect.left + collisionRect.width / 2,
    y: collisionRect.top + collisionRect.height / 2,
  }
  const zone = droppableContainers.filter(isDropZone).find(({ id }) => {
    const box = droppableRects.get(id)
    return box && x >= box.left && x <= box.right && y >= box.top && y <= box.bottom
  })
  if (!zone) return []

  const dragged = active.data.current as TaskDragData
  const cards = droppableContainers.filter((container) => !isDropZone(container))
  const isOwnColumn = zone.id === dropZoneId(dragged.groupKey)
  if (isOwnColumn && cards.length > 0) return closestCenter({ ...scene, droppableContainers: cards })
  return [{ id: zone.id }]
}

/** Arrow keys carry the card from one place to the next where dropping it does something. */
export function keyboardCoordinates(canDispatch: () => boolean): KeyboardCoordinateGetter {
  return (event, { context: { active, collisionRect, droppableContainers, droppableRects } }) => {
    const side = SIDE_OF_KEY[event.code]
    if (!side || !active || !collisionRect) return undefined
    event.preventDefault()

    const dragged = active.data.current as TaskDragData
    const places = droppableContainers.getEnabled().filter((container) => {
      const isOwnPlace = container.id === active.id
      return isOwnPlace || decideDrop(dragged, dropTargetOf(container), canDispatch())
    })
    const place = nearestBox(collisionRect, side, places, ({ id }) => droppableRects.get(id))
    const box = place && droppableRects.get(place.id)
    return box && { x: box.left, y: box.top }
  }
}
