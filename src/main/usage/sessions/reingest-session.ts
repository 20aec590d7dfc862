import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import { findTabBySession } from '@main/projects'
import { errorMessageOf } from '@shared/error-message'
import type { Ingestions } from '../ingestion'
import { runtimeOf } from './session-rows'

/** Ingests a session now, by the runtime of the tab that holds it. Failures are only logged. */
export async function reingestSession(
  connection: DatabaseConnection,
  ingestions: Ingestions,
  sessionId: string,
): Promise<void> {
  const log = (outcome: string) => logger.debug('cost', 'reingest', `Session ${sessionId}: ${outcome}`)
  log('re-ingest requested')
  try {
    const tab = findTabBySession(connection, sessionId)
    const runtime = tab ? runtimeOf(tab) : 'claude'
    log((await ingestions[runtime]?.reingest(sessionId)) ? `stored from ${runtime}` : `nothing stored from ${runtime}`)
  } catch (error) {
    log(errorMessageOf(error))
  }
}
