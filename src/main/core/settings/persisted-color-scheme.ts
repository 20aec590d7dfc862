import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'

/**
 * Reads the stored scheme before the services exist, so that the first window opens in its colours. Whatever goes
 * wrong here is reported by the start-up step that opens the database.
 */
export function loadPersistedColorScheme(dataDir: string): string | null {
  const path = join(dataDir, 'havrindel.db')
  if (!existsSync(path)) return null
  const leftover = existsSync(`${path}-wal`)
  try {
    const database = new Database(path, { readonly: true, fileMustExist: true })
    try {
      return database.prepare('SELECT color_scheme FROM settings LIMIT 1').pluck().get() as string | null
    } finally {
      database.close()
      // A reader creates these two and, unlike a writer, leaves them behind.
      if (!leftover) for (const suffix of ['-wal', '-shm']) rmSync(path + suffix, { force: true })
    }
  } catch {
    return null
  }
}
