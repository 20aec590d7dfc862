/*
 * Draws one log entry as a line of text, with a button that unfolds its error and data below it.
 * Whether it is open is the row's own state, so it is lost when the row unmounts.
 */
import type { LogEntry } from '@shared/log-entry'
import { memo, useState } from 'react'
import { formatLogDuration, formatLogTime } from './console-times'
import styles from './log.module.css'

/** Characters that category and subcategory take, so that most messages begin below each other. */
const SOURCE_WIDTH = 20

export const LogEntryRow = memo(function LogEntryRow({ entry }: { entry: LogEntry }) {
  // The subcategory is padded by what the category leaves of the 20 characters: after `git` it
  // fills 17. A category longer than that gets no padding.
  const { timestamp, level, category, subcategory, message, data, error, durationMs } = entry
  const [isOpen, setIsOpen] = useState(false)
  // Data of null, 0 or false still earns a button, but an empty error doesn't.
  return (
    <div className={styles.entry} data-level={level}>
      {(data !== undefined || error) && (
        <button
          type="button"
          // One of thousands; the list leads the keyboard to them.
          tabIndex={-1}
          aria-label="Details"
          aria-expanded={isOpen}
          onClick={() => setIsOpen(!isOpen)}
        />
      )}
      <span>{`${formatLogTime(timestamp)} `}</span>
      <i>{level}</i>
      <span>{` ${category} `}</span>
      {`${subcategory.padEnd(SOURCE_WIDTH - category.length)} `}
      <b>{message}</b>
      {durationMs !== undefined && <span>{` ${formatLogDuration(durationMs)}`}</span>}
      {isOpen && error && <pre className={styles.error}>{error}</pre>}
      {isOpen && data !== undefined && <pre>{JSON.stringify(data, null, 2)}</pre>}
    </div>
  )
})
