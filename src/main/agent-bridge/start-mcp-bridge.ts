import { logger } from '@main/core/logging/logger'
import type { BridgeRequestHandler } from './http-bridge'
import { type BridgeLogHandler, McpBridgeServer } from './mcp-bridge-server'

export interface McpBridgeHandle {
  bridge: McpBridgeServer
  socketPath: string
  setRequestHandler(handler: BridgeRequestHandler): void
  setLogHandler(handler: BridgeLogHandler): void
}

/** Opens the bridge before anything can answer agents; until a handler is set, their requests fail. */
export async function startMcpBridge(socketPath: string): Promise<McpBridgeHandle> {
  let answer: BridgeRequestHandler = async () => {
    throw new Error('MCP bridge handlers not yet initialized')
  }
  let log: BridgeLogHandler = () => {}
  const bridge = new McpBridgeServer({
    socketPath,
    onRequest: (method, params) => answer(method, params),
    onLog: (record, connection) => log(record, connection),
  })
  await bridge.start()
  logger.info('mcp', 'bridge', `MCP bridge listening on ${socketPath}`)

  return {
    bridge,
    socketPath,
    setRequestHandler(handler) {
      answer = handler
    },
    setLogHandler(handler) {
      log = handler
    },
  }
}
