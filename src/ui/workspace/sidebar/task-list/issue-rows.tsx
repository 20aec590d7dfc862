import {
  type ActionInfo,
  type EpicCard,
  getCardActions,
  hasQueueRequest,
  type IssueCard,
  type QueueGroupKey,
  useBoardStore,
} from '@ui/project'
import { handleResetOrphan } from '@ui/session/dialogs'
import { unqueueIssue } from '@ui/session/dispatch'
import { Zap } from 'lucide-react'
import { memo } from 'react'
import { openIssue, showIssue, startIssue } from '../../actions/issues'
import { launchHumanReview } from '../../actions/launch-command'
import { queueText } from '../../tasks/card-texts'
import { SubIssueCountBadge } from '../../tasks/sub-issue-count-badge'
import { useClosedText } from '../../tasks/use-closed-text'
import { KeyBadge, Row, withHandlers } from './row'
import styles from './row.module.css'

interface IssueRowProps {
  card: IssueCard
  groupKey: QueueGroupKey
  actionInfo: ActionInfo | undefined
}

export const SidebarIssueRow = memo(function SidebarIssueRow({ card, groupKey, actionInfo }: IssueRowProps) {
  const { item } = card
  const { number, title } = item
  const dispatchLabel = useBoardStore((board) => board.trackerParams?.label)
  const queued = useBoardStore((board) => queueText(card, groupKey, board))
  const closed = useClosedText(item)
  const role = actionInfo?.role ?? 'worker'
  const isRequested = useBoardStore((board) => hasQueueRequest(card, board))
  const text = (!isRequested && (closed || card.givenUpBecause)) || queued
  const offered = isRequested ? [] : getCardActions(card, { groupKey, actionInfo, dispatchLabel })
  const actions = withHandlers(offered, {
    start: () => startIssue(number, title, role),
    unqueue: () => unqueueIssue(number),
    'reset-orphan': () => handleResetOrphan(item, groupKey),
  })
  const canDrag = groupKey === 'worker' && actions.some(({ kind }) => kind === 'start')
  return (
    <Row
      mark={<i className={styles.dot} />}
      title={title}
      badges={<KeyBadge item={item} />}
      actions={actions}
      drag={canDrag ? { groupKey, issueNumber: number, title, role } : undefined}
      onOpen={() => (groupKey === 'human-review' ? launchHumanReview(number, title) : openIssue(number))}
    >
      {text && (
        <div className={styles.status} title={text}>
          {text}
        </div>
      )}
    </Row>
  )
})

export const SidebarEpicRow = memo(function SidebarEpicRow({
  card,
  groupKey,
}: {
  card: EpicCard
  groupKey: QueueGroupKey
}) {
  const { item, subIssueCount } = card
  const { number, title } = item
  const dispatchLabel = useBoardStore((board) => board.trackerParams?.label)
  const isRequested = useBoardStore((board) => hasQueueRequest(card, board))
  const actions = withHandlers(isRequested ? [] : getCardActions(card, { groupKey, dispatchLabel }), {
    start: () => startIssue(number, title, 'worker'),
    unqueue: () => unqueueIssue(number),
  })
  return (
    <Row
      mark={<EpicMark />}
      title={title}
      badges={
        <>
          <SubIssueCountBadge count={subIssueCount} />
          <KeyBadge item={item} />
        </>
      }
      actions={actions}
      drag={
        groupKey === 'worker' && actions.some(({ kind }) => kind === 'start')
          ? { groupKey, issueNumber: number, title }
          : undefined
      }
      onOpen={() => showIssue(number)}
    />
  )
})

export function EpicMark() {
  return <Zap size={13} fill="currentColor" color="var(--ivra-violet)" />
}
