import { useMemo } from 'react'
import { MUTED_COLOR } from './agent-icon'
import styles from './board.module.css'
import { BoardCard, BoardCardFace } from './board-card'
import { ColumnHeader } from './column-header'
import { ColumnSection } from './column-section'
import type { TaskColumns } from './columns'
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
          <ColumnSection
            key={group.key}
            group={group}
            isFirst={index === 0}
            columns={columns}
            className={styles.column}
            onCreateTab={onCreateTab}
          >
            {(queued, color) => (
              <div className={styles.cards} data-scroller tabIndex={-1}>
                <WindowedList items={queued} idOf={cardId} usualHeight={CARD_HEIGHT}>
                  {(card) => <BoardCard card={card} groupKey={group.key} color={color} />}
                </WindowedList>
              </div>
            )}
          </ColumnSection>
        ))}
      {columns.done && <DoneColumn {...columns.done} />}
    </TaskArea>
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
