import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Theme } from '@main/desktop/shell'
import Database from 'better-sqlite3'

export function resolveBackgroundColor(scheme: string, systemDark: boolean): string {
  const dark = scheme === 'auto' ? systemDark : scheme !== 'light'
  return dark ? '#191a1c' : '#f7f8fa'
}

/** The colour scheme in force, and the background that new windows get from it. */
export class ColorSchemeState {
  readonly #theme: Theme
  #scheme = 'auto'

  constructor(theme: Theme) {
    this.#theme = theme
  }

  get currentColorScheme(): string {
    return this.#scheme
  }

  get windowBgColor(): string {
    return resolveBackgroundColor(this.#scheme, this.#theme.dark)
  }

  /** Native dialogs and the pages' own media queries follow the scheme too. An empty scheme changes nothing. */
  apply(scheme: string | null): boolean {
    if (!scheme) return false
    this.#scheme = scheme
    this.#theme.setSource(scheme === 'auto' ? 'system' : scheme === 'light' ? 'light' : 'dark')
    return true
  }
}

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
