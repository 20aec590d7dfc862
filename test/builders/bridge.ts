import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { basename, dirname, join } from 'node:path'
import { startMcpBridge } from '@main/agent-bridge'
import { onTestFinished } from 'vitest'
import { temporaryFolder } from './temporary-folder'

/** The main process's end of agents' tool calls; what answers them is up to the test. */
export async function startBridge(socketPath = join(temporaryFolder(), 'bridge.sock')) {
  if (process.platform === 'win32') socketPath = `\\\\.\\pipe\\${basename(dirname(socketPath))}`
  const handle = await startMcpBridge(socketPath)
  onTestFinished(() => handle.bridge.stop())
  return handle
}

/** A port that nothing listens at. */
export async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  await new Promise((resolve) => server.close(resolve))
  return port
}
