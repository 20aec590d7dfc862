import { type DatabaseConnection, inTransaction } from '@main/core/database/connection'
import { uuidv7 } from '@main/core/uuid'

interface SeededStatus {
  /** The status's id in the workflow, which stays when its name changes. */
  id: string
  name: string
  state: 'OPEN' | 'CLOSED'
}

/**
 * Gives a project's local tracker the statuses of its workflow, in board order. Issues stay in a status that has a new
 * name, and in one that the workflow no longer has.
 */
export function seedLocalStatuses(connection: DatabaseConnection, projectId: string, statuses: SeededStatus[]): void {
  inTransaction(connection, () => {
    for (const state of ['OPEN', 'CLOSED']) {
      connection.run(
        'INSERT OR IGNORE INTO local_issue_states (id, repository_window_id, name) VALUES (?, ?, ?)',
        ...[uuidv7(), projectId, state],
      )
    }
    renameStatuses(connection, projectId, statuses)
    for (const [position, { id, name, state }] of statuses.entries()) {
      connection.run(
        `INSERT INTO local_issue_statuses (id, repository_window_id, name, state_id, sort_order, workflow_id)
         SELECT ?, ?, ?, id, ?, ? FROM local_issue_states WHERE repository_window_id = ? AND name = ?
         ON CONFLICT (repository_window_id, name) DO UPDATE SET workflow_id = excluded.workflow_id
         WHERE workflow_id IS NOT excluded.workflow_id`,
        ...[uuidv7(), projectId, name, position, id, projectId, state],
      )
    }
  })
}

function renameStatuses(connection: DatabaseConnection, projectId: string, statuses: SeededStatus[]): void {
  const stored = connection.queryAll<{ id: string; name: string; workflow_id: string | null }>(
    'SELECT id, name, workflow_id FROM local_issue_statuses WHERE repository_window_id = ?',
    projectId,
  )
  // Two statuses with one name are a mistake, after which their issues could not be told apart.
  const isUnique = ({ id, name }: SeededStatus) => !statuses.some((other) => other.name === name && other.id !== id)
  const names = new Map(statuses.filter(isUnique).map(({ id, name }) => [id, name]))
  const renamed = stored.flatMap(({ id, name, workflow_id }) => {
    const newName = names.get(workflow_id ?? '')
    return newName === undefined || newName === name ? [] : { id, newName }
  })

  const rename = (id: string, name: string) =>
    connection.run('UPDATE local_issue_statuses SET name = ? WHERE id = ?', name, id)
  // Stored names are unique, and two statuses may have swapped theirs.
  for (const { id } of renamed) rename(id, id)
  for (const { id, newName } of renamed) {
    const namesake = connection.queryOne<{ id: string }>(
      'SELECT id FROM local_issue_statuses WHERE repository_window_id = ? AND name = ?',
      ...[projectId, newName],
    )
    if (namesake) {
      connection.run('UPDATE local_issues SET status_id = ? WHERE status_id = ?', id, namesake.id)
      connection.run('DELETE FROM local_issue_statuses WHERE id = ?', namesake.id)
    }
    rename(id, newName)
  }
}
