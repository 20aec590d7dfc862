import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { validateDataDir, validateName } from './sandbox-checks'
import type { SandboxRegistry } from './sandbox-registry'
import type { WindowSandboxes } from './window-sandboxes'

/** Answers what windows ask about sandboxes. */
export function registerSandboxHandlers(
  endpoint: WindowEndpoint,
  registry: SandboxRegistry,
  windows: WindowSandboxes,
): void {
  endpoint.on('sandbox.stop', (_, name) => void windows.stop(name))
  endpoint.on('sandbox.restart', (_, name) => void windows.restart(name))
  endpoint.handle('sandbox.getStatus', (_, name) => windows.getStatus(name))
  endpoint.handle('sandbox.validateName', (_, name) => validateName(name))
  endpoint.handle('sandbox.validateDataDir', (_, path) => validateDataDir(path))

  endpoint.handle('sandbox.checkHealth', async (_, sandboxName) => {
    const probe = await registry.healthProbe(sandboxName)
    if (!probe) return { healthy: false, error: 'Sandbox not found' }
    const error = probe.daemon ? undefined : 'Health probe failed'
    endpoint.broadcast('sandbox.onStatusChanged', {
      sandboxName,
      status: error ? 'degraded' : 'running',
      lastError: error,
    })
    return { healthy: probe.daemon, error }
  })
}
