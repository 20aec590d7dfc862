import type { DatabaseConnection } from '@main/core/database/connection'

// The table `app_state` holds small facts that must survive a restart, each under a key of its own.

export function setAppState(connection: DatabaseConnection, key: string, value: string): void {
  connection.run('INSERT OR REPLACE INTO app_state (key, value) VALUES (?, ?)', key, value)
}

export function deleteAppState(connection: DatabaseConnection, key: string): void {
  connection.run('DELETE FROM app_state WHERE key = ?', key)
}

export function findAppState(connection: DatabaseConnection, key: string): string | undefined {
  return connection.queryOne<{ value: string }>('SELECT value FROM app_state WHERE key = ?', key)?.value
}

/** The entries whose keys begin with `prefix`. */
export function listAppState(connection: DatabaseConnection, prefix: string): { key: string; value: string }[] {
  return connection.queryAll('SELECT key, value FROM app_state WHERE substr(key, 1, length(?)) = ?', prefix, prefix)
}
