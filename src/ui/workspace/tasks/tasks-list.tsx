import { useMemo } from 'react'
import type { BoardCard } from '../board/board-card'
import type { QueueGroup, QueueGroupKey } from '../board/queue-groups'
import { MUTED_COLOR } from './agent-icon'
import { ColumnHeader } from './column-header'
import { cardsOf, columnColor, dropZone, FIRST_HEADER_TOUR_MARK, type TaskColumns, tourMark } from './columns'
import { cardId, describeDoneItem } from './describe-card'
import styles from './list.module.css'
import { ListRow, ListRowFace } from './list-row'
import { TaskArea } from './task-area'
import { useTasks } from './tasks-context'
import { WindowedList } from './windowed-list'

const ROW_HEIGHT = 35

interface Props extends TaskColumns {
  /** What is nearest to being done comes first. */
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
          <Section
            key={group.key}
            group={group}
            isFirst={index === 0}
            columns={columns}
            sortByPriority={sortByPriority}
          />
        ))}
        {done && <DoneSection {...done} />}
      </TaskArea>
    </div>
  )
}

interface SectionProps {
  group: QueueGroup
  isFirst: boolean
  columns: TaskColumns
  sortByPriority: boolean
}

function Section({ group, isFirst, columns, sortByPriority }: SectionProps) {
  const { key, displayName } = group
  const cards = cardsOf(columns.grouped, key)
  const count = columns.counts[key] ?? 0
  const color = columnColor(group, cards, count)
  const rows = useMemo(() => (sortByPriority ? byPriority(cards, key) : cards), [cards, key, sortByPriority])
  return (
    <section
      data-drop-zone={dropZone(key)}
      className={styles.section}
      aria-label={displayName}
      data-testid={tourMark(key)}
    >
      <ColumnHeader
        groupKey={key}
        name={displayName}
        color={color}
        count={count}
        model={columns.roleModelLabels[key]}
        tourMark={isFirst ? FIRST_HEADER_TOUR_MARK : undefined}
      />
      <WindowedList items={rows} idOf={cardId} usualHeight={ROW_HEIGHT}>
        {(card) => <ListRow card={card} groupKey={key} color={color} />}
      </WindowedList>
    </section>
  )
}

function DoneSection({ items, onLoadMore }: NonNullable<TaskColumns['done']>) {
  const tasks = useTasks()
  return (
    <section data-drop-zone="done" className={styles.section} aria-label="Done">
      <ColumnHeader groupKey="done" name="Done" color={MUTED_COLOR} />
      <WindowedList items={items} idOf={({ number }) => `done-${number}`} usualHeight={ROW_HEIGHT}>
        {(item) => <ListRowFace face={describeDoneItem(item, tasks)} groupKey="done" />}
      </WindowedList>
      {onLoadMore && (
        <button type="button" className={styles.more} onClick={onLoadMore}>
          See more
        </button>
      )}
    </section>
  )
}

/** Agents stay before the issues that wait for them. */
export function byPriority(cards: BoardCard[], key: QueueGroupKey): BoardCard[] {
  if (key === 'worker' || key === 'human-review') return cards.toReversed()
  if (key === 'done') return cards
  const isIssue = ({ kind }: BoardCard) => kind === 'issue'
  return [...cards.filter((card) => !isIssue(card)), ...cards.filter(isIssue).reverse()]
}
