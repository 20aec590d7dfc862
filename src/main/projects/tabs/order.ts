import { type DatabaseConnection, inTransaction, type SqlValue } from '@main/core/database/connection'

const OWNER = { repository_window_tab: 'repository_window_id', repository_window_subtab: 'repository_window_tab_id' }
const GROUPS = {
  repository_window_tab: `${OWNER.repository_window_tab} = ? AND repository_window_tab_role_id IS ?`,
  repository_window_subtab: `${OWNER.repository_window_subtab} = ?`,
}
type Table = keyof typeof GROUPS

/** The place after all others: of the tabs with the same project and role, or of the terminals of one tab. */
export function nextPlace(connection: DatabaseConnection, table: Table, ...group: SqlValue[]): number {
  const sql = `SELECT coalesce(max(sort_order) + 1, 0) AS place FROM ${table} WHERE ${GROUPS[table]}`
  return connection.queryOne<{ place: number }>(sql, ...group)?.place ?? 0
}

/** Numbers the places from 0 again after one was taken away. */
export function closeGaps(connection: DatabaseConnection, table: Table, ...group: SqlValue[]): void {
  connection.run(
    `UPDATE ${table} SET sort_order = place
     FROM (SELECT id AS at, row_number() OVER (ORDER BY sort_order, rowid) - 1 AS place FROM ${table}
           WHERE ${GROUPS[table]})
     WHERE id = at AND sort_order <> place`,
    ...group,
  )
}

/** Gives the listed tabs of a project, or terminals of a tab, the places from 0 on. */
export function placeInOrder(connection: DatabaseConnection, table: Table, ids: string[], owner: string): void {
  inTransaction(connection, () => {
    for (const [place, id] of ids.entries()) {
      connection.run(`UPDATE ${table} SET sort_order = ? WHERE id = ? AND ${OWNER[table]} = ?`, place, id, owner)
    }
  })
}
