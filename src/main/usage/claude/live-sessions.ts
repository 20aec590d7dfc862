import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { defaultSessionsDir } from '@main/core/environment/claude-paths'
import { readJsonObject } from './find-transcripts'
import { asText } from './transcript-lines'

/** From the record that every running Claude Code keeps about itself. */
export interface LiveSession {
  sessionId: string
  cwd: string
}

export async function findSessionByPid(pid: number, folder = defaultSessionsDir()): Promise<LiveSession | undefined> {
  return (await readRecords(folder)).find((record) => record.pid === pid)?.session
}

export async function findNewestSessionByCwd(
  cwd: string,
  folder = defaultSessionsDir(),
): Promise<LiveSession | undefined> {
  const records = (await readRecords(folder)).filter(({ session }) => session.cwd === cwd)
  return records.sort((a, b) => b.modifiedAt - a.modifiedAt)[0]?.session
}

async function readRecords(folder: string) {
  const records = []
  for (const name of await readdir(folder).catch(() => [])) {
    if (!name.endsWith('.json')) continue
    const path = join(folder, name)
    const [record, stats] = await Promise.all([readJsonObject(path), stat(path).catch(() => undefined)])
    const sessionId = asText(record?.sessionId)
    if (!sessionId || !stats) continue
    const session = { sessionId, cwd: asText(record?.cwd) ?? '' }
    records.push({ session, pid: record?.pid, modifiedAt: stats.mtimeMs })
  }
  return records
}
