import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { ShellWindow } from '@main/desktop/shell'
import { AutoDispatcher, type DispatcherNeeds } from './auto-dispatcher'

const FETCH_TRIGGER_INTERVAL_MS = 60_000

/** Gives every project window a dispatcher of its own, from its first report until it closes. */
export function registerDispatchHandlers(
  endpoint: WindowEndpoint,
  needs: Pick<DispatcherNeeds, 'connection' | 'withTracker' | 'tabExists' | 'hasAnswered' | 'undoAutomaticMove'>,
) {
  const dispatchers = new Map<number, AutoDispatcher>()

  function getOrCreateDispatcher(window: ShellWindow): AutoDispatcher {
    const known = dispatchers.get(window.id)
    if (known) return known

    const triggerFetch = () => endpoint.push(window, 'dispatch.onTriggerFetch')
    const dispatcher = new AutoDispatcher({
      ...needs,
      sendDirective: (directive) => endpoint.push(window, 'dispatch.onDirective', directive),
      triggerFetch,
      reportProblem: (reason) => endpoint.push(window, 'dispatch.onProblem', reason),
      reportBlockers: (...blocked) => endpoint.push(window, 'dispatch.onBlockers', ...blocked),
      reportGivenUp: (issues) => endpoint.push(window, 'dispatch.onGivenUp', issues),
      now: Date.now,
    })
    // A report can arrive after its window has closed.
    if (window.destroyed) return dispatcher

    const timer = setInterval(triggerFetch, FETCH_TRIGGER_INTERVAL_MS).unref()
    dispatchers.set(window.id, dispatcher)
    window.on('closed', () => {
      clearInterval(timer)
      dispatcher.dispose()
      dispatchers.delete(window.id)
    })
    return dispatcher
  }

  endpoint.on(
    'dispatch.reportBoardState',
    (window, board) => void getOrCreateDispatcher(window).updateBoardState(board),
  )
  endpoint.on('dispatch.reportCapacity', (window, state) => void getOrCreateDispatcher(window).updateCapacity(state))
  endpoint.on('dispatch.clearPendingDirective', (window, issueId, outcome) => {
    void dispatchers.get(window.id)?.clearPendingDirective(issueId, outcome)
  })
  endpoint.handle('dispatch.isStillQueued', (window, issueNumber, role) =>
    getOrCreateDispatcher(window)
      .isStillQueued(issueNumber, role)
      // The start goes on, since it has read the issue a moment ago.
      .catch(() => true),
  )
  endpoint.handle('dispatch.requestDispatch', (window, request) =>
    getOrCreateDispatcher(window).handleManualDispatch(request),
  )
  endpoint.handle('dispatch.requestUnqueue', (window, issueNumber) =>
    getOrCreateDispatcher(window).handleUnqueue(issueNumber),
  )

  return {
    /** Says nothing of a project that no window shows. */
    async findObstacles(projectId: string, issueNumber: number): Promise<string[]> {
      const dispatcher = [...dispatchers.values()].find((each) => each.isFor(projectId))
      return dispatcher?.findObstacles(issueNumber) ?? []
    },
  }
}
