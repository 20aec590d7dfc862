import { formatIssueKey } from '@shared/trackers'
import { ExternalLink } from 'lucide-react'
import { type ComponentProps, type CSSProperties, type PointerEvent, type ReactNode, useContext } from 'react'
import { CARD_ACTION_ICONS } from './agent-icon'
import styles from './card-pieces.module.css'
import type { CardButton, CardFace } from './describe-card'
import { DRAG_INSTRUCTIONS_ID, TaskAreaContext } from './task-area'
import { useTasks } from './tasks-context'

/** Covers the whole card, so that a click anywhere on it counts; other controls lie above it. */
export function MainButton({ face, children }: { face: CardFace; children: ReactNode }) {
  const { cardDrag } = useContext(TaskAreaContext)
  const { drag, open } = face
  return (
    <button
      type="button"
      tabIndex={-1}
      data-main
      className={styles.main}
      aria-disabled={open ? undefined : true}
      aria-describedby={drag && DRAG_INSTRUCTIONS_ID}
      onClick={open}
      onPointerEnter={showFullTextIfCut}
      onKeyDown={drag && ((event) => cardDrag?.key(event, drag))}
    >
      {children}
    </button>
  )
}

function showFullTextIfCut({ currentTarget: button }: PointerEvent<HTMLElement>) {
  const text = button.firstElementChild
  const isCut = text && (text.scrollWidth > text.clientWidth || text.scrollHeight > text.clientHeight)
  button.title = isCut ? (text.textContent ?? '') : ''
}

/** The issue's key. A click opens the details with the local tracker, and the tracker's site with any other. */
export function KeyPill({ face: { item } }: { face: CardFace }) {
  const { trackerParams, onSelectIssue, onOpenIssueInTracker } = useTasks()
  if (!item) return null
  const key = formatIssueKey(item.number, trackerParams)
  if (trackerParams?.provider === 'local') {
    return (
      <Control className={styles.key} aria-label={`Show ${key}`} run={() => onSelectIssue(String(item.number))}>
        {key}
      </Control>
    )
  }
  return (
    <Control
      className={styles.key}
      aria-label={`Open ${key} in its tracker`}
      run={() => onOpenIssueInTracker(item.number)}
    >
      {key}
      <ExternalLink size={10} />
    </Control>
  )
}

/** The epic that the issue belongs to. */
export function EpicPill({ face: { item } }: { face: CardFace }) {
  const { onSelectIssue } = useTasks()
  const { parent_title: title, parent_number: number } = item ?? {}
  if (!title || number === undefined) return null
  return (
    <Control className={styles.epic} dir="auto" title={title} run={() => onSelectIssue(String(number))}>
      {title}
    </Control>
  )
}

export function StatusBadge({ face: { badge } }: { face: CardFace }) {
  return (
    badge && (
      <span className={styles.status} style={{ '--status': badge.color } as CSSProperties} title={badge.text}>
        {badge.text}
      </span>
    )
  )
}

export function CardButtons({ buttons, isCompact }: { buttons: CardButton[]; isCompact?: boolean }) {
  return buttons.map(({ kind, label, hint, run }) => {
    const Icon = CARD_ACTION_ICONS[kind]
    const isIconOnly = isCompact && hint
    return (
      <Control
        key={kind}
        className={styles.action}
        title={hint ?? label}
        aria-label={isIconOnly ? hint : undefined}
        run={run}
      >
        <Icon size={12} />
        {!isIconOnly && <span>{label}</span>}
      </Control>
    )
  })
}

function Control({ run, ...button }: ComponentProps<'button'> & { run: () => void }) {
  return <button type="button" tabIndex={-1} onClick={() => run()} {...button} />
}
