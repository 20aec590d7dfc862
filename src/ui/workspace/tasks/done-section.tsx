import type { QueueGroupKey } from '@ui/project'
import type { ComponentType, ReactNode } from 'react'
import { MUTED_COLOR } from './agent-icon'
import { ColumnHeader } from './column-header'
import type { TaskColumns } from './columns'
import { type CardFace, describeDoneItem } from './describe-card'
import { useTasks } from './tasks-context'
import { WindowedList } from './windowed-list'

interface Props extends NonNullable<TaskColumns['done']> {
  usualHeight: number
  className: string | undefined
  Face: ComponentType<{ face: CardFace; groupKey: QueueGroupKey }>
  children?: (cards: ReactNode) => ReactNode
}

/** The done issues, as a column of the board or a section of the list. */
export function DoneSection({ items, onLoadMore, usualHeight, className, Face, children = (cards) => cards }: Props) {
  const tasks = useTasks()
  return (
    <section data-drop-zone="done" className={className} aria-label="Done">
      <ColumnHeader groupKey="done" name="Done" color={MUTED_COLOR} />
      {children(
        <>
          <WindowedList items={items} idOf={({ number }) => `done-${number}`} usualHeight={usualHeight}>
            {(item) => <Face face={describeDoneItem(item, tasks)} groupKey="done" />}
          </WindowedList>
          {onLoadMore && (
            <button type="button" className="quiet-button" onClick={onLoadMore}>
              See more
            </button>
          )}
        </>,
      )}
    </section>
  )
}
