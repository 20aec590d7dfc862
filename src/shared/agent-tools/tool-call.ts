/** What a tool needs to know of the agent that called it, and its way into Ivra. */
export interface ToolCallContext {
  /** Runs a method of the agent bridge; fails with a message for the agent. */
  callBridge(method: string, params: Record<string, unknown>): Promise<unknown>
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

export function success(value: unknown): ToolResult {
  return { content: [{ type: 'text', text: value === undefined ? '{"ok":true}' : JSON.stringify(value, null, 2) }] }
}

export function failure(text: string): ToolResult {
  return { content: [{ type: 'text', text }], isError: true }
}

/** Tells Ivra's windows something on the side: the agent neither waits for it nor learns that it failed. */
export function announce(context: ToolCallContext, method: string, params: Record<string, unknown>): void {
  context.callBridge(method, params).catch(() => {})
}

export function showStatus(context: ToolCallContext, tabId: unknown, message: unknown): void {
  if (!tabId || !message) return
  announce(context, 'tellIvra', { tabId, type: 'ivra.v1.statusUpdate', body: { message, branch: '', cwd: '' } })
}
