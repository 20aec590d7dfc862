import {
  DndContext,
  type DragEndEvent,
  DragOverlay,
  type DragStartEvent,
  KeyboardSensor,
  PointerSensor,
  useSensor,
  useSensors,
} from '@dnd-kit/core'
import { createContext, type ReactNode, useMemo, useRef, useState } from 'react'
import { ProgressCircleIcon } from '../board/progress-circle-icon'
import { formatIssueKey } from './card-texts'
import type { TaskDragData } from './drag/decide-drop'
import styles from './drag/drag.module.css'
import { announceDrag, dragInstructions } from './drag/drag-announcements'
import { boardCollisionDetection, dropTargetOf, keyboardCoordinates } from './drag/drop-target'
import { handleTaskDrop } from './drag/handle-task-drop'
import { useRemoteDragHint } from './drag/remote-drag-hint'
import { Glide } from './glide'
import { useTasks } from './tasks-context'
import { useCardKeys } from './use-card-keys'

interface TaskAreaState {
  /** The issue that was dropped, until the tracker has answered. */
  droppedIssue: number | null
  /** For cards whose order is the tracker's affair. */
  hintHandlers?: ReturnType<typeof useRemoteDragHint>['handlers']
}

export const TaskAreaContext = createContext<TaskAreaState>({ droppedIssue: null })

interface Props {
  /** The cards glide to their places when this changes. */
  cards: unknown
  className?: string
  children: ReactNode
}

/** What cards lie on: here they are dragged, reached by keys, and followed when they move. */
export function TaskArea({ cards, className, children }: Props) {
  const { trackerParams, onDispatchIssue } = useTasks()
  const [dragged, setDragged] = useState<TaskDragData | null>(null)
  const [droppedIssue, setDroppedIssue] = useState<number | null>(null)
  const droppedAt = useRef<{ id: string; box: DOMRect }>(null)
  const canDispatch = useRef(false)
  canDispatch.current = Boolean(onDispatchIssue)
  const [coordinateGetter] = useState(() => keyboardCoordinates(() => canDispatch.current))
  const { handlers: hintHandlers, hint } = useRemoteDragHint(trackerParams)
  const area = useMemo(() => ({ droppedIssue, hintHandlers }), [droppedIssue, hintHandlers])
  const cardKeys = useCardKeys()
  const sensors = useSensors(
    useSensor(PointerSensor, { activationConstraint: { distance: 5 } }),
    useSensor(KeyboardSensor, {
      coordinateGetter,
      scrollBehavior: 'auto',
      // Enter opens the card.
      keyboardCodes: { start: ['Space'], cancel: ['Escape'], end: ['Space', 'Enter'] },
    }),
  )

  const drop = async ({ active, over }: DragEndEvent) => {
    setDragged(null)
    const issue = active.data.current as TaskDragData
    const box = active.rect.current.translated
    if (!over) return
    if (box)
      droppedAt.current = {
        id: `issue-${issue.issueNumber}`,
        box: DOMRect.fromRect({ ...box, x: box.left, y: box.top }),
      }
    setDroppedIssue(issue.issueNumber)
    await handleTaskDrop(issue, dropTargetOf(over), onDispatchIssue)
    setDroppedIssue((now) => (now === issue.issueNumber ? null : now))
    droppedAt.current = null
  }

  return (
    <DndContext
      sensors={sensors}
      collisionDetection={boardCollisionDetection}
      onDragStart={({ active }: DragStartEvent) => setDragged(active.data.current as TaskDragData)}
      onDragEnd={drop}
      onDragCancel={() => setDragged(null)}
      accessibility={{ announcements: announceDrag, screenReaderInstructions: dragInstructions }}
    >
      <TaskAreaContext value={area}>
        <Glide
          of={cards}
          droppedAt={droppedAt}
          className={className}
          {...cardKeys}
          onKeyDown={dragged ? undefined : cardKeys.onKeyDown}
        >
          {children}
        </Glide>
      </TaskAreaContext>
      {hint}
      <DragOverlay dropAnimation={null} className={styles.overlay}>
        {dragged && (
          <>
            <ProgressCircleIcon size={14} fill={100} />
            <strong>{dragged.title}</strong>
            <span>{formatIssueKey(dragged.issueNumber, trackerParams)}</span>
          </>
        )}
      </DragOverlay>
    </DndContext>
  )
}
