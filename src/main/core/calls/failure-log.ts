import { errorText, type LogSink } from '@main/core/logging/logger'
import type { ServiceRegistry } from './service-registry'

/** From now on every failed call is logged, whether or not its caller cares. Callers see the same error. */
export function interceptRegistry(registry: ServiceRegistry, log: LogSink): void {
  const { handleBytes, callDirect } = registry
  registry.handleBytes = (type, method, bytes) =>
    logged(type, method, () => handleBytes.call(registry, type, method, bytes))
  registry.callDirect = (type, method, request) =>
    logged(type, method, () => callDirect.call(registry, type, method, request))

  async function logged<T>(typeName: string, methodName: string, call: () => Promise<T>): Promise<T> {
    const start = performance.now()
    try {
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
