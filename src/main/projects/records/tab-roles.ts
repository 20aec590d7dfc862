import type { DatabaseConnection } from '@main/core/database/connection'

export const WORKER_ROLE_ID = '01965a00-0000-7000-8000-000000000002'
export const REVIEWER_ROLE_ID = '01965a00-0000-7000-8000-000000000003'
export const ADMIN_ROLE_ID = '01965a00-0000-7000-8000-000000000005'

export function findRoleId(connection: DatabaseConnection, role: string): string {
  const row = connection.queryOne<{ id: string }>('SELECT id FROM repository_window_tab_role WHERE name = ?', role)
  if (!row) throw new Error(`Unknown role: ${role}`)
  return row.id
}
