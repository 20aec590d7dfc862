import { stat } from 'node:fs/promises'
import type { DatabaseConnection } from '@main/core/database/connection'
import { findTabBySession } from '@main/projects'
import { findProcessAccounts, storeWrittenAccounts } from './account'
import { ANONYMOUS_ID, analyzeFile } from './analyze-transcript'
import { discoverSubagentFiles, exists, findSessionFile } from './find-transcripts'
import { storeOtherRequests } from './other-requests'
import { type SessionOwner, storeSessionAnalysis } from './store-session'

/** The place of a session's transcript, and the state of earlier ingests. */
export interface SessionSource {
  sessionId: string
  cwd: string
  /** Undefined for Claude Code's default folder. */
  projectsDir?: string
  transcript?: string
  /** The version of each file that was last stored, by path. An unchanged file is not read again. */
  storedVersions: Map<string, string>
  /** The files and the accounts from which the other requests were last worked out. */
  otherRequestsVersion?: string
}

/**
 * Stores a session and its sub-agents. Resolves to false when there is no transcript or a file could not be stored; the
 * next ingest tries that file again.
 */
export async function ingestSessionById(connection: DatabaseConnection, source: SessionSource): Promise<boolean> {
  const { sessionId, storedVersions } = source

  async function store(path: string, owner: SessionOwner): Promise<void> {
    const { size, mtimeMs } = await stat(path)
    const version = JSON.stringify([size, mtimeMs, owner])
    if (storedVersions.get(path) === version) return
    const copied = owner.subagent && messageIdsOf(connection, sessionId)
    const analysis = await analyzeFile(path, copied)
    await storeSessionAnalysis(connection, analysis, owner)
    if (!owner.subagent) {
      storeWrittenAccounts(connection, sessionId, analysis.accounts)
      // The other requests of the sub-agents must be numbered again.
      if (deleteCopies(connection, sessionId)) storedVersions.clear()
    }
    storedVersions.set(path, version)
  }

  try {
    if (!source.transcript || !(await exists(source.transcript))) {
      source.transcript = await findSessionFile(sessionId, source.cwd, source.projectsDir)
    }
    if (!source.transcript) return false

    const owner = { projectId: projectOf(connection, sessionId), parentSessionId: sessionId }
    await store(source.transcript, owner)
    let isComplete = true
    for (const subagent of await discoverSubagentFiles(source.transcript)) {
      await store(subagent.filePath, { ...owner, subagent }).catch(() => (isComplete = false))
    }

    const processes = findProcessAccounts(connection, sessionId)
    const version = JSON.stringify([...storedVersions, processes])
    if (source.otherRequestsVersion !== version) storeOtherRequests(connection, sessionId, processes)
    source.otherRequestsVersion = version
    return isComplete
  } catch {
    return false
  }
}

/** The transcript of a forked sub-agent begins with a copy of the response that started it. */
function messageIdsOf(connection: DatabaseConnection, sessionId: string): Set<string> {
  const sql = 'SELECT message_id AS id FROM claude_request WHERE session_id = ?'
  return new Set(connection.queryAll<{ id: string }>(sql, sessionId).map(({ id }) => id))
}

/**
 * Claude Code can write the transcript of a forked sub-agent before the parent's, so that an ingest in between counts the
 * copied response as the sub-agent's. Returns whether there was one.
 */
function deleteCopies(connection: DatabaseConnection, sessionId: string): boolean {
  const { changes } = connection.run(
    `DELETE FROM claude_request WHERE id IN (
       SELECT copy.id FROM claude_session AS subagent JOIN claude_request AS copy USING (session_id)
       JOIN claude_request AS original ON original.session_id = parent_session_id AND original.message_id = copy.message_id
       WHERE parent_session_id = ? AND subagent.session_id <> parent_session_id AND copy.message_id NOT GLOB '${ANONYMOUS_ID}*'
     )`,
    sessionId,
  )
  return changes > 0
}

/** The last ingests run after the tab has let go of its session, and new sub-agents must still reach its project. */
function projectOf(connection: DatabaseConnection, sessionId: string): string {
  const sql = 'SELECT repository_window_id FROM claude_session WHERE session_id = ?'
  const row =
    findTabBySession(connection, sessionId) ?? connection.queryOne<{ repository_window_id: string }>(sql, sessionId)
  return row?.repository_window_id ?? ''
}
