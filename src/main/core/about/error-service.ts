/*
 * Turns each error report into two log entries, one appended to `log` and one sent through the
 * logger.
 */
import { create } from '@bufbuild/protobuf'
import { registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import { type LogSink, logger } from '@main/core/logging/logger'
import { ErrorService, LogErrorResponseSchema } from '@shared/schema/havrindel/v1/error_pb'

/** Records what the pages' error boundaries catch. */
export function registerErrorService(registry: ServiceRegistry, log: LogSink): void {
  registerService(registry, ErrorService, {
    logError: async ({ message, stack, componentName }) => {
      log.append({
        timestamp: new Date().toISOString(),
        level: 'error',
        category: 'renderer',
        subcategory: componentName || 'ErrorBoundary',
        message,
        error: stack,
      })
      // The page's stack becomes the message of a new Error, so the entry shows it first and this
      // place after it. An empty stack gives no Error.
      logger.error('renderer', componentName || 'unknown', message, stack ? new Error(stack) : undefined)
      return create(LogErrorResponseSchema)
    },
  })
}
