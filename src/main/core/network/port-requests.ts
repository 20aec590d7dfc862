import { request } from 'node:http'
import { createServer } from 'node:net'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'

const PROBE_LIMIT_MS = 1000

export function registerPortRequests(endpoint: WindowEndpoint): void {
  endpoint.handle('net.findAvailablePort', (_window, startPort) => findAvailablePort(startPort))
  endpoint.handle('net.probePort', (_window, port) => probePort(port))
}

/** The first free port of 127.0.0.1 from `port` upwards; past the last port it fails as the system does. */
async function findAvailablePort(port: number): Promise<number> {
  for (let candidate = port; ; candidate++) if (await isFree(candidate)) return candidate
}

function isFree(port: number): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const server = createServer().unref()
    server.once('error', () => resolve(false))
    try {
      server.listen(port, '127.0.0.1', () => server.close(() => resolve(true)))
    } catch (error) {
      reject(error) // No port has this number.
    }
  })
}

/** Whether an HTTP server answers at the port on this machine, over IPv4 or IPv6. */
async function probePort(port: number): Promise<boolean> {
  const answers = await Promise.all(['127.0.0.1', '::1'].map((host) => speaksHttp(host, port)))
  return answers.includes(true)
}

function speaksHttp(host: string, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const probe = request({ host, port, method: 'HEAD', timeout: PROBE_LIMIT_MS, agent: false }, (response) => {
      response.destroy()
      resolve(true)
    })
    probe.on('timeout', () => probe.destroy())
    probe.on('error', () => resolve(false))
    probe.on('close', () => resolve(false))
    probe.end()
  })
}
