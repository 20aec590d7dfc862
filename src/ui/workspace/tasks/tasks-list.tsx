import type { BoardCard, QueueGroupKey } from '@ui/project'
import { useMemo } from 'react'
import { ColumnSection } from './column-section'
import type { TaskColumns } from './columns'
import { cardId } from './describe-card'
import { DoneSection } from './done-section'
import styles from './list.module.css'
import { ListRow, ListRowFace } from './list-row'
import { TaskArea } from './task-area'
import { useTasks } from './tasks-context'
import { WindowedList } from './windowed-list'

const ROW_HEIGHT = 34

interface Props extends TaskColumns {
  /** Reverses the sections, so that the work closest to done comes first. */
  sortByPriority: boolean
}

/** The project's work as one section of rows for each column of the board. */
export function TasksList({ sortByPriority, ...columns }: Props) {
  const { queueGroups } = useTasks()
  const { grouped, done } = columns
  const cards = useMemo(() => [grouped, done?.items, sortByPriority], [grouped, done?.items, sortByPriority])
  const groups = queueGroups.filter(({ key }) => key !== 'done')
  if (sortByPriority) groups.reverse()
  return (
    <div className={styles.scroller} data-scroller tabIndex={-1}>
      <TaskArea cards={cards} className={styles.list}>
        {groups.map((group, index) => (
          <ColumnSection
            key={group.key}
            group={group}
            isFirst={index === 0}
            columns={columns}
            className={styles.section}
          >
            {(queued, color) => (
              <Rows cards={queued} groupKey={group.key} color={color} sortByPriority={sortByPriority} />
            )}
          </ColumnSection>
        ))}
        {done && <DoneSection {...done} usualHeight={ROW_HEIGHT} className={styles.section} Face={ListRowFace} />}
      </TaskArea>
    </div>
  )
}

interface RowsProps {
  cards: BoardCard[]
  groupKey: QueueGroupKey
  color: string
  sortByPriority: boolean
}

function Rows({ cards, groupKey, color, sortByPriority }: RowsProps) {
  const rows = useMemo(() => (sortByPriority ? byPriority(cards, groupKey) : cards), [cards, groupKey, sortByPriority])
  return (
    <WindowedList items={rows} idOf={cardId} usualHeight={ROW_HEIGHT}>
      {(card) => <ListRow card={card} groupKey={groupKey} color={color} />}
    </WindowedList>
  )
}

/** Agents stay before the issues that wait for them. */
function byPriority(cards: BoardCard[], key: QueueGroupKey): BoardCard[] {
  if (key === 'worker' || key === 'human-review') return cards.toReversed()
  if (key === 'done') return cards
  const isIssue = ({ kind }: BoardCard) => kind === 'issue'
  return [...cards.filter((card) => !isIssue(card)), ...cards.filter(isIssue).reverse()]
}
