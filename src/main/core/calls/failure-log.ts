/*
 * Wraps both call paths of a registry, so that a rejected call leaves an entry with its name,
 * duration and error.
 */
import { errorText, type LogSink } from '@main/core/logging/logger'
import type { ServiceRegistry } from './service-registry'

/** Logs every failed call of the registry, also when the caller ignores the error. The caller still gets it. */
export function interceptRegistry(registry: ServiceRegistry, log: LogSink): void {
  // Taken before they are replaced, or the wrappers would call themselves. `call` hands `registry`
  // back as `this`, which the private method table needs.
  const { handleBytes, callDirect } = registry
  registry.handleBytes = (type, method, bytes) =>
    logged(type, method, () => handleBytes.call(registry, type, method, bytes))
  registry.callDirect = (type, method, request) =>
    logged(type, method, () => callDirect.call(registry, type, method, request))

  async function logged<T>(typeName: string, methodName: string, call: () => Promise<T>): Promise<T> {
    const start = performance.now()
    try {
      // Without `await` a rejection would leave the function without passing the catch.
      return await call()
    } catch (error) {
      log.append({
        timestamp: new Date().toISOString(),
        level: 'error',
        category: 'rpc',
        subcategory: `${typeName}/${methodName}`,
        message: `${typeName}/${methodName} failed`,
        durationMs: performance.now() - start,
        error: errorText(error),
      })
      throw error
    }
  }
}
