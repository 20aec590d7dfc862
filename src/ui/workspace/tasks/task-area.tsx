/*
 * Surrounds the cards with what they share: one `CardDrag`, the hint for cards ordered by the
 * tracker, arrow keys and `Glide`. Cards reach the first two through the context. A drop is passed
 * to `Glide` through the `dropped` ref: it is recorded first, then the task is changed, and when
 * `cards` changes `Glide` starts the card from the recorded box.
 */
import { createContext, type ReactNode, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { CardDrag } from './drag/card-drag'
import { decideDrop } from './drag/decide-drop'
import styles from './drag/drag.module.css'
import { handleTaskDrop } from './drag/handle-task-drop'
import { useRemoteDragHint } from './drag/remote-drag-hint'
import { type DroppedCard, Glide } from './glide'
import { useTasks } from './tasks-context'
import { useCardKeys } from './use-card-keys'

interface TaskAreaState {
  cardDrag?: CardDrag
  /** For cards that only the tracker can reorder. */
  hintHandlers?: ReturnType<typeof useRemoteDragHint>['handlers']
}

/**
 * Outside a `TaskArea` the empty default applies, so a card there finds no hint handlers and still
 * renders.
 */
export const TaskAreaContext = createContext<TaskAreaState>({})

export const DRAG_INSTRUCTIONS_ID = 'card-drag-instructions'

interface Props {
  /** The cards glide to their places when this changes. */
  cards: unknown
  className?: string
  children: ReactNode
}

/** The cards' container: handles dragging, arrow keys and move animations. */
export function TaskArea({ cards, className, children }: Props) {
  const { trackerParams, onDispatchIssue } = useTasks()
  const { handlers: hintHandlers, hint } = useRemoteDragHint(trackerParams)
  const cardKeys = useCardKeys()
  const dropped = useRef<DroppedCard>(null)
  const news = useRef<HTMLOutputElement>(null)

  // Lives until `onDispatchIssue` changes; an unstable callback would replace it on every render,
  // even during a drag.
  const cardDrag = useMemo(
    () =>
      new CardDrag({
        canDrop: (dragged, target) => decideDrop(dragged, target) !== undefined,
        async onDrop(dragged, target, card) {
          const own = { id: `issue-${dragged.issueNumber}`, box: card.box, release: () => card.release() }
          // Set before the task changes, since the cards can render anew while the handler is
          // still awaited.
          dropped.current = own
          card.drop()
          await handleTaskDrop(dragged, target, onDispatchIssue)
          // Needed when the cards did not change, as `Glide` then released nothing. After a change
          // it is the second call.
          card.release()
          // Another drop may have taken the ref during the wait, and its record must stay.
          if (dropped.current === own) dropped.current = null
        },
        announce(text) {
          // Written straight to the live region, so announcing a move renders nothing.
          if (news.current) news.current.textContent = text
        },
      }),
    [onDispatchIssue],
  )
  // Returns `dispose` as the cleanup instead of calling it. React calls it without its object, so
  // it must not depend on how it is called.
  useEffect(() => cardDrag.dispose, [cardDrag])
  // biome-ignore lint/correctness/useExhaustiveDependencies(cards): changed cards have new positions.
  useLayoutEffect(() => cardDrag.refresh(), [cardDrag, cards])
  // A new object on each render would render every card that reads the context.
  const area = useMemo(() => ({ cardDrag, hintHandlers }), [cardDrag, hintHandlers])

  return (
    <TaskAreaContext value={area}>
      <Glide of={cards} dropped={dropped} className={className} data-card-area {...cardKeys}>
        {children}
      </Glide>
      <p id={DRAG_INSTRUCTIONS_ID} hidden>
        To move the issue, press Space, then arrow keys, and Space again to drop it. Escape puts it back.
      </p>
      <output ref={news} className={styles.news} aria-live="assertive" />
      {hint}
    </TaskAreaContext>
  )
}
