import { objectOf } from '@shared/json-object'
import type { LogEntry } from '@shared/log-entry'
import type { LogSink } from './logger'

/** One message between an agent and its MCP server, as the server reports it. */
interface McpLogRecord {
  /** `in` is a message from the agent. */
  direction: 'in' | 'out'
  timestamp: string
  content: unknown
}

interface PendingRequest {
  displayName: string
  seenAt: number
}

/** An agent that is never answered must not fill the memory. */
const MAX_PENDING_PER_CONNECTION = 1000

/**
 * Turns MCP traffic into log entries. Every agent numbers its requests from the start, so a response belongs to the
 * request of the same number on the same connection.
 */
export function createMcpLogHandler(
  log: LogSink,
  now: () => number,
): (record: McpLogRecord, connection: object) => void {
  const pendingOf = new WeakMap<object, Map<unknown, PendingRequest>>()

  function remember(connection: object, id: unknown, displayName: string): void {
    const pending = pendingOf.get(connection) ?? new Map<unknown, PendingRequest>()
    pendingOf.set(connection, pending)
    pending.set(id, { displayName, seenAt: now() })
    const [oldest] = pending.keys()
    if (pending.size > MAX_PENDING_PER_CONNECTION) pending.delete(oldest)
  }

  function describe({ direction, content }: McpLogRecord, connection: object): Description {
    const message = objectOf(content)
    const { id } = message
    const method = typeof message.method === 'string' ? message.method : undefined

    if (direction === 'in' && method !== undefined) {
      const subcategory = displayNameOf(method, message.params)
      if (id === undefined) return { subcategory, message: `mcp notification: ${subcategory}` }
      remember(connection, id, subcategory)
      return { subcategory, message: `mcp request: ${subcategory}` }
    }

    if (direction === 'out' && id !== undefined && ('result' in message || 'error' in message)) {
      const request = pendingOf.get(connection)?.get(id)
      pendingOf.get(connection)?.delete(id)
      const subcategory = request?.displayName ?? 'unknown'
      const duration = request && { durationMs: now() - request.seenAt }
      // Claude Code probes for a newer protocol at every start, and expects this answer from servers without it.
      const level = subcategory === 'server/discover' ? 'info' : 'error'
      if ('error' in message) return { level, subcategory, message: `mcp error: ${subcategory}`, ...duration }
      const suffix = duration ? ` (${Math.round(duration.durationMs)}ms)` : ''
      return { subcategory, message: `mcp response: ${subcategory}${suffix}`, ...duration }
    }

    if (direction === 'out' && method !== undefined) {
      return { subcategory: method, message: `mcp server notification: ${method}` }
    }
    const way = direction === 'in' ? 'inbound' : 'outbound'
    return { subcategory: method ?? 'unknown', message: `mcp ${way}: ${method ?? 'message'}` }
  }

  return (record, connection) => {
    const { timestamp, content } = record
    log.append({ timestamp, level: 'info', category: 'mcp', ...describe(record, connection), data: content })
  }
}

type Description = Pick<LogEntry, 'subcategory' | 'message'> & Partial<Pick<LogEntry, 'level' | 'durationMs'>>

/** A tool call goes by the tool's name. */
function displayNameOf(method: string, params: unknown): string {
  const { name } = objectOf(params)
  return method === 'tools/call' && typeof name === 'string' && name !== '' ? name : method
}
