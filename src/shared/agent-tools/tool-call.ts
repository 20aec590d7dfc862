import { isShownWhole, shortenList } from './shorten-list'

/** Runs a method of the agent bridge; fails with a message for the agent. */
export type CallBridge = (method: string, params: Record<string, unknown>) => Promise<unknown>

/** The calling agent's tab, and the connection through which a tool reaches Ivra. */
export interface ToolCallContext {
  callBridge: CallBridge
  connected: boolean
  tabId?: string
}

export type ToolContent = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string }

export interface ToolResult {
  content: ToolContent[]
  isError?: true
}

/** Runs a tool that is more than one method of the bridge. */
export type LocalTool = (args: Record<string, unknown>, context: ToolCallContext) => Promise<ToolResult>

/**
 * Agents end the connection, and with it all tools, at a message of more than 10 MiB. Each of these characters takes up
 * to three bytes there.
 */
const MAX_LENGTH = 3_000_000

export function success(value: unknown): ToolResult {
  const text = value === undefined ? '{"ok":true}' : JSON.stringify(shortenList(value), null, 2)
  if (text.length <= MAX_LENGTH) {
    // Agents read a long answer from a file, line by line, and a diff in JSON would be a single line.
    const isLongText = typeof value === 'string' && !isShownWhole(text)
    return { content: [{ type: 'text', text: isLongText ? value : text }] }
  }
  const size = `${Math.ceil(text.length / 1_000_000)} million characters`
  return failure(
    `The call has succeeded, but its answer is too long for you: ${size}. Read only what you need of it, ` +
      'for example with `git diff <base>...<head> -- <file>` for a pull request.',
  )
}

export function failure(text: string): ToolResult {
  return { content: [{ type: 'text', text }], isError: true }
}

/** Sends an event to Ivra's windows. The agent neither waits for it nor learns of a failure. */
export function announce(context: ToolCallContext, method: string, params: Record<string, unknown>): void {
  context.callBridge(method, params).catch(() => {})
}

export function showStatus(context: ToolCallContext, tabId: unknown, message: unknown): void {
  if (!tabId || !message) return
  announce(context, 'tellIvra', { tabId, type: 'ivra.v1.statusUpdate', body: { message, branch: '', cwd: '' } })
}
