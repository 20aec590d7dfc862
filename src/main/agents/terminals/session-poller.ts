import { readdir, readFile, realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { defaultSessionsDir, transcriptPathOf } from '@main/core/environment/claude-paths'
import type { TerminalAgentStatus } from '@shared/agent-sessions'

/** The record file that a running Claude Code keeps of its session, once the user has passed its trust screen. */
interface SessionRecord {
  pid?: number
  sessionId: string
  cwd?: string
  startedAt?: number
  status?: string
  statusUpdatedAt?: number
}

export interface SessionSighting {
  sessionId: string
  status: TerminalAgentStatus
  /** When the status was last set. Older versions do not say. */
  statusUpdatedAt?: number
}

export interface SessionPoller {
  /** Looks at once, and reports a change before it resolves. */
  look(): Promise<void>
  stop(): void
}

const FAST_POLL_MS = 100
const FAST_POLL_FOR_MS = 30_000
const SLOW_POLL_MS = 400
/** For versions without a status, when a status line of the user's own stands in place of the prompt's hints. */
const READY_AFTER_MS = 30_000

interface PollerNeeds {
  /** The terminal's process, which may be a shell or a wrapper of Claude Code. */
  pid: number
  cwd: string
  showsPrompt(): boolean
  report(sighting: SessionSighting): void
}

/**
 * Reports the session of the Claude Code that has just been started in `cwd`, and every later change: `/clear` begins
 * another session in the same process.
 */
export function startSessionPoller({ pid, cwd, showsPrompt, report }: PollerNeeds): SessionPoller {
  const startedAt = Date.now()
  const earlierTranscripts = listTranscripts(cwd)
  let ownPid: number | undefined
  let lastSeen = ''
  let timer: NodeJS.Timeout | undefined = setTimeout(poll, FAST_POLL_MS)
  let looking = Promise.resolve()

  async function poll(): Promise<void> {
    await look()
    const isFast = !lastSeen && Date.now() - startedAt < FAST_POLL_FOR_MS
    if (timer) timer = setTimeout(poll, isFast ? FAST_POLL_MS : SLOW_POLL_MS)
  }

  /** One after another, so that an older reading never replaces a newer one. */
  function look(): Promise<void> {
    looking = looking.then(reportChange)
    return looking
  }

  async function reportChange(): Promise<void> {
    const record = await findRecord()
    if (!timer) return
    const status = record && statusOf(record)
    const seen = `${record?.sessionId} ${status} ${record?.statusUpdatedAt}`
    if (record && status && seen !== lastSeen) {
      lastSeen = seen
      report({ sessionId: record.sessionId, status, statusUpdatedAt: record.statusUpdatedAt })
    }
  }

  async function findRecord(): Promise<SessionRecord | undefined> {
    if (ownPid) return readRecord(`${ownPid}.json`)
    // A Claude Code that was killed leaves its record behind.
    const records = (await readRecords()).filter((record) => (record.startedAt ?? 0) >= startedAt)
    const record = findSessionByPid(records, pid) ?? (await findNewestSessionByCwd(records, cwd))
    ownPid = record?.pid
    if (record) return record

    // Older versions keep no record, and show their session only by its transcript.
    const earlier = await earlierTranscripts
    const sessionId = (await listTranscripts(cwd)).find((id) => !earlier.includes(id))
    return sessionId ? { sessionId } : undefined
  }

  /** A record gets its status when the prompt takes input, on a busy machine many seconds after its start. */
  function statusOf({ status, startedAt = 0 }: SessionRecord): TerminalAgentStatus | undefined {
    if (status === 'busy' || status === 'waiting' || status === 'shell') return status
    return status || showsPrompt() || Date.now() - startedAt > READY_AFTER_MS ? 'idle' : undefined
  }

  function stop(): void {
    clearTimeout(timer)
    timer = undefined
  }

  return { look, stop }
}

const findSessionByPid = (records: SessionRecord[], pid: number) => records.find((record) => record.pid === pid)

async function findNewestSessionByCwd(records: SessionRecord[], cwd: string): Promise<SessionRecord | undefined> {
  const paths = [cwd, await realpath(cwd).catch(() => cwd)]
  return records
    .filter((record) => paths.includes(record.cwd ?? ''))
    .sort((one, other) => (other.startedAt ?? 0) - (one.startedAt ?? 0))[0]
}

async function readRecords(): Promise<SessionRecord[]> {
  const names = await readdir(defaultSessionsDir()).catch(() => [])
  const records = await Promise.all(names.filter((name) => name.endsWith('.json')).map(readRecord))
  return records.filter((record) => record !== undefined)
}

async function readRecord(name: string): Promise<SessionRecord | undefined> {
  try {
    const record = JSON.parse(await readFile(join(defaultSessionsDir(), name), 'utf8'))
    return typeof record.sessionId === 'string' && record.sessionId ? record : undefined
  } catch {
    return undefined // Gone, or half written.
  }
}

async function listTranscripts(cwd: string): Promise<string[]> {
  const names = await readdir(dirname(await transcriptPathOf(cwd, 'any'))).catch(() => [])
  return names.filter((name) => name.endsWith('.jsonl')).map((name) => name.slice(0, -'.jsonl'.length))
}
