import { type DatabaseConnection, inTransaction } from '@main/core/database/connection'
import { uuidv7 } from '@main/core/uuid'

interface SeededStatus {
  name: string
  state: 'OPEN' | 'CLOSED'
}

/** Adds the statuses that a project's local tracker lacks. `statuses` are in board order. */
export function seedLocalStatuses(connection: DatabaseConnection, projectId: string, statuses: SeededStatus[]): void {
  inTransaction(connection, () => {
    for (const state of ['OPEN', 'CLOSED']) {
      connection.run(
        'INSERT OR IGNORE INTO local_issue_states (id, repository_window_id, name) VALUES (?, ?, ?)',
        ...[uuidv7(), projectId, state],
      )
    }
    for (const [position, { name, state }] of statuses.entries()) {
      connection.run(
        `INSERT OR IGNORE INTO local_issue_statuses (id, repository_window_id, name, state_id, sort_order)
         SELECT ?, ?, ?, id, ? FROM local_issue_states WHERE repository_window_id = ? AND name = ?`,
        ...[uuidv7(), projectId, name, position, projectId, state],
      )
    }
  })
}
