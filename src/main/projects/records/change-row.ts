import type { DatabaseConnection, SqlValue } from '@main/core/database/connection'

/** New values by column. An undefined value leaves its column unchanged. */
export type Changes = Record<string, SqlValue | undefined>

export function changeRow(
  connection: DatabaseConnection,
  table: 'repositories' | 'repository_window_tab',
  id: string,
  changes: Changes,
): void {
  const given = Object.entries(changes).filter((change): change is [string, SqlValue] => change[1] !== undefined)
  if (given.length === 0) return
  const assignments = given.map(([column]) => `${column} = ?`)
  connection.run(`UPDATE ${table} SET ${assignments} WHERE id = ?`, ...given.map(([, value]) => value), id)
}

/** A flag as the database stores it. */
export function flag(given: boolean | undefined): number | undefined {
  return given === undefined ? undefined : Number(given)
}
