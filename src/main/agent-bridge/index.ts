export { createBegunRuns } from './dispatch/begun-runs'
export { registerDispatchHandlers } from './dispatch/dispatch-requests'
export type { McpBridgeServer } from './mcp-bridge-server'
export { type McpBridgeHandle, startMcpBridge } from './start-mcp-bridge'
