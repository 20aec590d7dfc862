export type { BridgeLogHandler, BridgeRequestHandler, McpBridgeServer } from './mcp-bridge-server'
export { type McpBridgeHandle, startMcpBridge } from './start-mcp-bridge'
