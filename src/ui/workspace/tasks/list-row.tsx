import type { QueueGroupKey } from '@ui/project'
import { GripVertical, Zap } from 'lucide-react'
import { memo } from 'react'
import { CardFrame } from './card-frame'
import { CardButtons, EpicPill, KeyPill, MainButton, StatusBadge } from './card-pieces'
import type { CardFace } from './describe-card'
import styles from './list-row.module.css'
import { SubIssueCountBadge } from './sub-issue-count-badge'
import { type CardProps, useCardFace } from './use-card-face'

export const ListRow = memo(function ListRow(props: CardProps) {
  return <ListRowFace face={useCardFace(props)} groupKey={props.groupKey} />
})

export function ListRowFace({ face, groupKey }: { face: CardFace; groupKey: QueueGroupKey }) {
  const { icon, heading, subject, note, item, buttons, kind } = face
  // There the title is all that tells what to review.
  const isWhole = groupKey === 'human-review' && kind === 'combined'
  return (
    <CardFrame face={face} className={styles.row}>
      <span className={styles.mark} style={{ color: icon.color }}>
        <Mark face={face} />
      </span>
      <span className={styles.key}>{item ? <KeyPill face={face} /> : '–'}</span>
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
      <EpicPill face={face} />
      <StatusBadge face={face} />
      {note && (
        <span className={styles.note} data-whole={kind === 'issue' || undefined}>
          {note}
        </span>
      )}
      <span className={styles.end}>
        <CardButtons buttons={buttons} />
        {kind === 'ephemeral' && icon.Icon && <icon.Icon size={14} color={icon.color} />}
      </span>
    </CardFrame>
  )
}

function Mark({ face: { kind, isSortable, drag } }: { face: CardFace }) {
  if (kind === 'epic') return <Zap size={13} fill="currentColor" />
  if (isSortable || drag?.groupKey === 'done') return <GripVertical size={13} />
  return <i className={styles.dot} />
}
