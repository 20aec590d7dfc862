export { registerDispatchHandlers } from './dispatch/dispatch-requests'
export type { BridgeRequestHandler } from './http-bridge'
export type { BridgeLogHandler, McpBridgeServer } from './mcp-bridge-server'
export { type McpBridgeHandle, startMcpBridge } from './start-mcp-bridge'
