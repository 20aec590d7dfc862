import type { QueueGroupKey } from '@ui/project'
import { Zap } from 'lucide-react'
import { memo } from 'react'
import styles from './board-card.module.css'
import { CardFrame } from './card-frame'
import { CardButtons, EpicPill, KeyPill, MainButton, StatusBadge } from './card-pieces'
import type { CardFace } from './describe-card'
import { COLUMN_PROGRESS, ProgressCircleIcon } from './progress-circle-icon'
import { SubIssueCountBadge } from './sub-issue-count-badge'
import { type CardProps, useCardFace } from './use-card-face'

export const BoardCard = memo(function BoardCard(props: CardProps) {
  return <BoardCardFace face={useCardFace(props)} groupKey={props.groupKey} />
})

export function BoardCardFace({ face, groupKey }: { face: CardFace; groupKey: QueueGroupKey }) {
  const { heading, subject, note, queueText, closedText, item, subIssueCount, buttons, kind } = face
  // An agent's glyph stands before its name. An issue's stands before its key, which leaves the title the full width.
  const isAgent = kind === 'agent-idle' || kind === 'combined' || kind === 'ephemeral'
  const glyph = (
    <span className={styles.icon} style={{ color: face.icon.color }}>
      <CardIcon face={face} groupKey={groupKey} />
    </span>
  )
  return (
    <CardFrame face={face} className={styles.card}>
      <div className={styles.top}>
        {isAgent && glyph}
        <MainButton face={face}>
          <span className={styles.heading} dir="auto">
            {heading}
          </span>
        </MainButton>
      </div>
      {subject && (
        <p className={styles.subject} dir="auto">
          {subject}
        </p>
      )}
      {note && (
        <p className={styles.note} data-whole={!isAgent || undefined}>
          {note}
        </p>
      )}
      {closedText && <p className={styles.note}>{closedText}</p>}
      <div className={styles.chips}>
        <EpicPill face={face} />
        {kind !== 'epic' && <StatusBadge face={face} />}
      </div>
      {(item || buttons.length > 0) && (
        <footer className={styles.footer}>
          {!isAgent && glyph}
          <KeyPill face={face} />
          <SubIssueCountBadge count={subIssueCount} />
          {queueText && <span className={styles.queue}>{queueText}</span>}
          <span className={styles.buttons}>
            <CardButtons buttons={buttons} isCompact />
          </span>
        </footer>
      )}
    </CardFrame>
  )
}

function CardIcon({ face: { kind, icon }, groupKey }: { face: CardFace; groupKey: QueueGroupKey }) {
  if (kind === 'epic') return <Zap size={13} fill="currentColor" />
  return icon.Icon ? <icon.Icon size={13} /> : <ProgressCircleIcon size={13} fill={COLUMN_PROGRESS[groupKey]} />
}
