import { renameSync } from 'node:fs'
import { logger } from '@main/core/logging/logger'

/** Renames an unreadable file before it is replaced. It may become readable again, so it is never deleted. */
export function setAside(path: string): void {
  const kept = `${path}.unreadable-${new Date().toISOString().replaceAll(':', '-')}`
  renameSync(path, kept)
  logger.warn('credential', 'save', `A file that could not be read was kept as ${kept}`)
}
