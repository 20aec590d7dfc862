import { useMemo } from 'react'
import type { QueueGroup } from '../board/queue-groups'
import { MUTED_COLOR } from './agent-icon'
import styles from './board.module.css'
import { BoardCard, BoardCardFace } from './board-card'
import { ColumnHeader } from './column-header'
import { cardsOf, columnColor, dropZone, FIRST_HEADER_TOUR_MARK, type TaskColumns, tourMark } from './columns'
import { cardId, describeDoneItem } from './describe-card'
import { TaskArea } from './task-area'
import { useTasks } from './tasks-context'
import { WindowedList } from './windowed-list'

const CARD_HEIGHT = 78

interface Props extends TaskColumns {
  onCreateTab?: (role: 'worker' | 'reviewer') => void
}

/** The project's work as columns of cards. */
export function TasksBoard({ onCreateTab, ...columns }: Props) {
  const { queueGroups } = useTasks()
  const cards = useMemo(() => [columns.grouped, columns.done?.items], [columns.grouped, columns.done?.items])
  return (
    <TaskArea cards={cards} className={styles.board}>
      {queueGroups
        .filter(({ key }) => key !== 'done')
        .map((group, index) => (
          <Column key={group.key} group={group} isFirst={index === 0} columns={columns} onCreateTab={onCreateTab} />
        ))}
      {columns.done && <DoneColumn {...columns.done} />}
    </TaskArea>
  )
}

interface ColumnProps extends Pick<Props, 'onCreateTab'> {
  group: QueueGroup
  isFirst: boolean
  columns: TaskColumns
}

function Column({ group, isFirst, columns, onCreateTab }: ColumnProps) {
  const { key, displayName } = group
  const cards = cardsOf(columns.grouped, key)
  const count = columns.counts[key] ?? 0
  const color = columnColor(group, cards, count)
  return (
    <section
      data-drop-zone={dropZone(key)}
      className={styles.column}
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
        onCreateTab={onCreateTab}
      />
      <div className={styles.cards} data-scroller tabIndex={-1}>
        <WindowedList items={cards} idOf={cardId} usualHeight={CARD_HEIGHT}>
          {(card) => <BoardCard card={card} groupKey={key} color={color} />}
        </WindowedList>
      </div>
    </section>
  )
}

function DoneColumn({ items, onLoadMore }: NonNullable<TaskColumns['done']>) {
  const tasks = useTasks()
  return (
    <section data-drop-zone="done" className={styles.column} aria-label="Done">
      <ColumnHeader groupKey="done" name="Done" color={MUTED_COLOR} />
      <div className={styles.cards} data-scroller tabIndex={-1}>
        <WindowedList items={items} idOf={({ number }) => `done-${number}`} usualHeight={CARD_HEIGHT}>
          {(item) => <BoardCardFace face={describeDoneItem(item, tasks)} groupKey="done" />}
        </WindowedList>
        {onLoadMore && (
          <button type="button" className={styles.more} onClick={onLoadMore}>
            See more
          </button>
        )}
      </div>
    </section>
  )
}
