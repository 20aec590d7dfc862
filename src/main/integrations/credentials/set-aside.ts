import { readdirSync, renameSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { logger } from '@main/core/logging/logger'

const UNREADABLE = '.unreadable-'

/** Renames an unreadable file before it is replaced. It may become readable again, so it is never deleted. */
export function setAside(path: string): void {
  const kept = `${path}${UNREADABLE}${new Date().toISOString().replaceAll(':', '-')}`
  renameSync(path, kept)
  logger.warn('credential', 'save', `A file that could not be read was kept as ${kept}`)
}

/** The files that were set aside for `path`, newest first. */
export function listSetAside(path: string): string[] {
  const folder = dirname(path)
  try {
    const names = readdirSync(folder).filter((name) => name.startsWith(`${basename(path)}${UNREADABLE}`))
    return names
      .sort()
      .reverse()
      .map((name) => join(folder, name))
  } catch {
    return [] // There is no folder yet.
  }
}

/** Otherwise an account that is disconnected later would come back at the next start. */
export function markRestored(file: string): void {
  renameSync(file, file.replace(UNREADABLE, '.restored-'))
  logger.info('credential', 'load', `The accounts in ${file} were brought back`)
}
