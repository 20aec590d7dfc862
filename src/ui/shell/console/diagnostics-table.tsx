/*
 * Gives the console's tables a common frame with a header that stays visible while the rows
 * scroll. Callers build the rows themselves, with cells in the order of `columns`, as nothing here
 * matches the two. Column names double as React keys, so they must differ.
 */
import { Table } from '@mantine/core'
import type { ReactNode } from 'react'
import styles from './console.module.css'

export const WARNING_COLOR = 'var(--ivra-warning)'

interface Props {
  columns: string[]
  rows: ReactNode[]
  /** Shown when there are no rows. */
  empty: string
}

export function DiagnosticsTable({ columns, rows, empty }: Props) {
  return (
    <div className={styles.scroller}>
      <Table stickyHeader className={styles.table}>
        <Table.Thead>
          <Table.Tr>
            {columns.map((name) => (
              <Table.Th key={name}>{name}</Table.Th>
            ))}
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>{rows}</Table.Tbody>
      </Table>
      {rows.length === 0 && <p className={styles.noRows}>{empty}</p>}
    </div>
  )
}

/** One line of text, or a dash when there is none. */
export function Cell({ text, color }: { text?: string | number | null; color?: string }) {
  // An empty string and 0 count as no text too: they show the dimmed dash and get no tooltip.
  return (
    <Table.Td title={text ? String(text) : undefined} c={text ? color : 'dimmed'}>
      {text || '—'}
    </Table.Td>
  )
}
