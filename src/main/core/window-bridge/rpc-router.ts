import type { ServiceRegistry } from '@main/core/calls/service-registry'
import { assertMaxBytes, IpcValidationError } from '@main/core/validation/call-arguments'
import type { WindowEndpoint } from './window-endpoint'

const MAX_REQUEST_BYTES = 64 * 1024 * 1024

/** Pages report their errors, and "About" opens, while the application is still starting. */
const EARLY_CALLS = new Set(['havrindel.v1.ErrorService/logError', 'havrindel.v1.ApplicationService/getAbout'])

/** Answers the structured calls of pages. All but the early ones wait until the start has ended. */
export function setupIpcRouter(endpoint: WindowEndpoint, registry: ServiceRegistry): void {
  endpoint.handle('rpc.invoke', async (_window, typeName, methodName, requestBytes) => {
    assertSize(requestBytes)
    if (!EARLY_CALLS.has(`${typeName}/${methodName}`)) await endpoint.settled
    return registry.handleBytes(typeName, methodName, requestBytes)
  })
}

function assertSize(requestBytes: Uint8Array): void {
  try {
    assertMaxBytes(requestBytes, MAX_REQUEST_BYTES)
  } catch (error) {
    if (!(error instanceof IpcValidationError)) throw error
    throw new Error(`RPC request too large: ${error.message}`, { cause: error })
  }
}
