import { ErrorService } from '@shared/schema/havrindel/v1/error_pb'
import { callsOf } from '../structured-calls'

const calls = callsOf(ErrorService)
let showMessage: ((message: string) => void) | undefined

/** Hands an error to the main process's log; never throws. */
export async function reportRendererError(message: string, stack: string, componentName: string, route: string) {
  try {
    await calls.logError({ message, stack, componentName, route })
  } catch {
    WindowBridge.emitLog({
      level: 'error',
      category: 'renderer',
      subcategory: 'errorReporting',
      message: `failed to send error to main process: ${message}`,
    })
  }
}

/** Opens "Something went wrong" with the message; does nothing where the window cannot show it. */
export function showGlobalError(message: string): void {
  showMessage?.(message)
}

/** Registers what shows errors in this window, and returns the function that ends it. */
export function onGlobalError(show: (message: string) => void): () => void {
  showMessage = show
  return () => {
    if (showMessage === show) showMessage = undefined
  }
}

/** Reports and shows every error that nobody catches. */
export function watchUncaughtErrors(): void {
  window.addEventListener('error', ({ error, message }) => {
    // The browser's notice that it will measure again in the next frame.
    if (!error && message.startsWith('ResizeObserver loop')) return
    raise(error?.message || message || 'Unknown error', error?.stack ?? '', 'window.onerror')
  })
  window.addEventListener('unhandledrejection', ({ reason }) => {
    const isError = reason instanceof Error
    raise(isError ? reason.message : String(reason), (isError && reason.stack) || '', 'unhandledrejection')
  })
}

function raise(message: string, stack: string, source: string) {
  void reportRendererError(message, stack, source, location.hash)
  showGlobalError(message)
}
