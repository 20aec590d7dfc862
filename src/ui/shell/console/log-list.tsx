/*
 * Shows the log and keeps it scrolled to the newest entry for as long as the user stays near the
 * end. `isFollowing` carries that decision: scrolling and resizing set it from the position, and
 * the button turns it back on. New blocks then scroll the list only while it is true. Blocks and
 * rows are memoized, so that a new entry leaves most of a long log untouched.
 */
import { Button } from '@mantine/core'
import { ArrowDown } from 'lucide-react'
import { type KeyboardEvent, memo, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { EmptyState } from '../display/empty-state'
import styles from './log.module.css'
import { blockKey, type LogBlock, type LogBlocks, useLogBlocks } from './log-blocks'
import { LogEntryRow } from './log-entry-row'
import { SteadyBlocks } from './steady-blocks'

/** Within this many pixels of the bottom, the list scrolls to each new entry. */
const FOLLOW_WITHIN = 30

export function LogList() {
  const blocks = useLogBlocks()
  // Undefined means that the buffer is still on its way, so the empty state doesn't flash up
  // first.
  if (!blocks) return null
  if (blocks.length === 0) return <EmptyState compact title="No log entries yet. Service calls will appear here." />
  return <FollowedLog blocks={blocks} />
}

function FollowedLog({ blocks }: { blocks: LogBlocks }) {
  const [isFollowing, setIsFollowing] = useState(true)
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)

  // A layout effect scrolls before the browser paints, so new entries don't appear below the edge
  // for a frame.
  useLayoutEffect(() => {
    if (isFollowing && blocks.length > 0) scrollToEnd(scroller.current)
  }, [isFollowing, blocks])

  useEffect(() => {
    const view = scroller.current
    if (!view || !content.current) return
    // New entries have already been scrolled to when this runs, so the list still counts as at its
    // end and following goes on.
    const observer = new ResizeObserver((changes) => {
      const isWindow = changes.some(({ target }) => target === view)
      // Expanding an entry ends following, so that new entries don't scroll it away.
      if (isFollowing && isWindow) scrollToEnd(view)
      else setIsFollowing(isAtEnd(view))
    })
    observer.observe(view)
    observer.observe(content.current)
    return () => observer.disconnect()
  }, [isFollowing])

  return (
    <div className={styles.log}>
      <div
        ref={scroller}
        className={styles.scroller}
        role="log"
        aria-label="Log"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by the keyboard.
        tabIndex={0}
        onScroll={({ currentTarget }) => setIsFollowing(isAtEnd(currentTarget))}
        onKeyDown={moveToDetails}
      >
        <div ref={content}>
          <SteadyBlocks list={content}>
            {blocks.map((block) => (
              <Block key={blockKey(block)} {...block} />
            ))}
          </SteadyBlocks>
        </div>
      </div>
      {!isFollowing && (
        <Button
          className={styles.toEnd}
          variant="default"
          radius="xl"
          leftSection={<ArrowDown size={14} />}
          onClick={() => {
            // The scrolling itself is done by the layout effect, which runs again when this state
            // changes.
            setIsFollowing(true)
            // This button is about to unmount, so move the focus to the list.
            scroller.current?.focus()
          }}
        >
          Scroll to bottom
        </Button>
      )}
    </div>
  )
}

/**
 * The block is spread into props because `memo` compares them one by one: an unchanged `start` and
 * `entries` skip the redraw.
 */
const Block = memo(function Block({ start, entries }: LogBlock) {
  return (
    <div className={styles.block}>
      {entries.map((entry, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the sum is the entry's position in the whole log.
        <LogEntryRow key={start + index} entry={entry} />
      ))}
    </div>
  )
})

function scrollToEnd(view: HTMLElement | null) {
  if (view) view.scrollTop = view.scrollHeight
}

/**
 * With a height of 1000 and 400 visible, a `scrollTop` of 575 leaves 25 and counts as the end; 570
 * leaves 30 and doesn't.
 */
function isAtEnd({ scrollHeight, scrollTop, clientHeight }: HTMLElement): boolean {
  return scrollHeight - scrollTop - clientHeight < FOLLOW_WITHIN
}

/** Tab focuses a visible entry's expand button; the arrow keys move between those buttons. */
function moveToDetails(event: KeyboardEvent<HTMLElement>) {
  const { key, shiftKey, target, currentTarget: view } = event
  const buttons = [...view.querySelectorAll('button')]
  const index = buttons.indexOf(target as HTMLButtonElement)
  let next: HTMLElement | undefined
  if (target === view && key === 'Tab' && !shiftKey) next = buttons.findLast((button) => isInView(button, view))
  if (index >= 0 && key === 'ArrowDown') next = buttons[index + 1]
  if (index >= 0 && key === 'ArrowUp') next = buttons[index - 1]
  // Without a target the key keeps its normal effect, so Tab can leave the list and the arrows can
  // scroll it.
  if (!next) return
  event.preventDefault()
  next.focus()
}

function isInView(element: HTMLElement, view: HTMLElement): boolean {
  const { top, bottom } = element.getBoundingClientRect()
  const visible = view.getBoundingClientRect()
  return top >= visible.top && bottom <= visible.bottom
}
