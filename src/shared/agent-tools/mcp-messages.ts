import { isObject } from '../json-object'
import { executeMcpTool } from './execute-tool'
import type { CallBridge, ToolCallContext } from './tool-call'
import { agentTools } from './tool-table'

export interface JsonRpcRequest {
  jsonrpc: '2.0'
  method: string
  /** Absent in a notification. */
  id?: unknown
  params?: unknown
}

export type JsonRpcResponse = { jsonrpc: '2.0'; id: unknown } & (
  | { result?: unknown }
  | { error: { code: number; message: string } }
)

export function isJsonRpcRequest(value: unknown): value is JsonRpcRequest {
  return isObject(value) && value.jsonrpc === '2.0' && typeof value.method === 'string' && value.method !== ''
}

/** Answers one message of an agent to its MCP server; nothing for a notification. */
export async function answerMcpMessage(
  { method, id, params }: JsonRpcRequest,
  context: ToolCallContext,
): Promise<JsonRpcResponse | undefined> {
  const answer = (result: unknown): JsonRpcResponse => ({ jsonrpc: '2.0', id: id ?? null, result })
  switch (method) {
    case 'notifications/initialized':
      return undefined
    case 'initialize':
      return answer({
        protocolVersion: '2024-11-05',
        capabilities: { tools: {} },
        serverInfo: { name: 'havrindel', version: '1.0.0' },
      })
    case 'ping':
      return answer({})
    case 'tools/list':
      return answer({ tools: agentTools.filter(({ internal }) => !internal) })
    case 'tools/call': {
      const { name, arguments: args } = isObject(params) ? params : {}
      return answer(await executeMcpTool(String(name), ofTab(args, context.tabId), context))
    }
  }
  if (id === undefined) return undefined
  return { jsonrpc: '2.0', id, error: { code: -32601, message: `Method not found: ${method}` } }
}

/** Names the agent's run in each call, by which Ivra recognises the calls of an agent that was stopped meanwhile. */
export function ofRun(callBridge: CallBridge, runId: string | undefined): CallBridge {
  return (method, params) => callBridge(method, { ...params, run_id: runId })
}

/** The parameters of a call with the tab that it comes from; an agent cannot act for another tab. */
export function ofTab(params: unknown, tabId: string | undefined): Record<string, unknown> {
  return { ...(isObject(params) && params), tab_id: tabId, tabId }
}
