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
  const { icon, heading, subject, note, item, badge, subIssueCount, buttons, kind } = face
  const hasFooter = item || buttons.length > 0
  return (
    <CardFrame face={face} className={styles.card}>
      <span className={styles.icon} style={{ color: icon.color }}>
        <CardIcon face={face} groupKey={groupKey} />
      </span>
      <div className={styles.text}>
        <MainButton face={face}>
          <span className={styles.heading} dir="auto">
            {heading}
          </span>
        </MainButton>
        {subject && (
          <p className={styles.subject} dir="auto">
            {subject}
          </p>
        )}
        {note && <p className={styles.note}>{note}</p>}
      </div>
      {hasFooter && (
        <footer className={styles.footer}>
          <KeyPill face={face} />
          <SubIssueCountBadge count={subIssueCount} />
          <EpicPill face={face} />
          {kind !== 'epic' && badge && <StatusBadge face={face} />}
          <span className={styles.buttons}>
            <CardButtons buttons={buttons} isCompact />
          </span>
        </footer>
      )}
    </CardFrame>
  )
}

function CardIcon({ face: { kind, icon }, groupKey }: { face: CardFace; groupKey: QueueGroupKey }) {
  if (kind === 'epic') return <Zap size={14} fill="currentColor" />
  return icon.Icon ? <icon.Icon size={14} /> : <ProgressCircleIcon size={14} fill={COLUMN_PROGRESS[groupKey]} />
}
