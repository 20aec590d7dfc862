/*
 * Draws a card as one row: mark, key, title, epic, state and buttons, in that order. `ListRow`
 * derives the face from the card's props and `ListRowFace` only draws it, so a face that is
 * already at hand can be drawn without the hook. The cells for key, epic and state are rendered
 * even when they are empty, and the small pieces decide for themselves what to show from the face.
 */
import { formatIssueKey } from '@shared/trackers'
import type { QueueGroupKey } from '@ui/project'
import { GripVertical, Zap } from 'lucide-react'
import { memo } from 'react'
import { CardFrame } from './card-frame'
import { CardButtons, EpicPill, KeyPill, MainButton, StatusBadge } from './card-pieces'
import type { CardFace } from './describe-card'
import styles from './list-row.module.css'
import { SubIssueCountBadge } from './sub-issue-count-badge'
import { useTasks } from './tasks-context'
import { type CardProps, useCardFace } from './use-card-face'

/**
 * `memo` skips a row whose props are all the same by identity, so callers should pass stable
 * values. What the hook itself subscribes to still renders the row.
 */
export const ListRow = memo(function ListRow(props: CardProps) {
  return <ListRowFace face={useCardFace(props)} groupKey={props.groupKey} />
})

/**
 * The key's cell is at least as many characters wide as the key of issue 9999, so the titles after
 * shorter keys start at the same place. A longer key can still widen it. A row without an issue
 * shows a dash there.
 */
export function ListRowFace({ face, groupKey }: { face: CardFace; groupKey: QueueGroupKey }) {
  const { icon, heading, subject, note, queueText, closedText, item, buttons, kind } = face
  const { trackerParams } = useTasks()
  // In this section only the title says what to review, so it wraps instead of being cut.
  const isWhole = groupKey === 'human-review' && kind === 'combined'
  return (
    <CardFrame face={face} className={styles.row}>
      <span className={styles.mark} style={{ color: icon.color }}>
        <Mark face={face} />
      </span>
      <span className={styles.key} style={{ minWidth: `${formatIssueKey(9999, trackerParams).length}ch` }}>
        {item ? <KeyPill face={face} /> : '–'}
      </span>
      <div className={styles.title}>
        <MainButton face={face}>
          <span className={styles.heading} dir="auto" data-whole={isWhole || undefined}>
            {heading}
          </span>
        </MainButton>
        {subject && (
          <span className={styles.subject} dir="auto">
            {subject}
          </span>
        )}
        <SubIssueCountBadge count={face.subIssueCount} />
        {note && <span className={styles.note}>{note}</span>}
      </div>
      <span className={styles.epic}>
        <EpicPill face={face} />
      </span>
      <span className={styles.state}>
        <StatusBadge face={face} />
        {queueText && <span>{queueText}</span>}
        {closedText && <span>{closedText}</span>}
      </span>
      <span className={styles.end}>
        <CardButtons buttons={buttons} />
        {kind === 'ephemeral' && icon.Icon && <icon.Icon size={14} color={icon.color} />}
      </span>
    </CardFrame>
  )
}

/**
 * The order counts: an epic gets the bolt even if it can be dragged. Sortable and done cards get
 * the grip, and the rest a dot, including a card that can be dragged from another group but not
 * sorted. The colour comes from the element around it.
 */
function Mark({ face: { kind, isSortable, drag } }: { face: CardFace }) {
  if (kind === 'epic') return <Zap size={13} fill="currentColor" />
  if (isSortable || drag?.groupKey === 'done') return <GripVertical size={13} />
  return <i className={styles.dot} />
}
