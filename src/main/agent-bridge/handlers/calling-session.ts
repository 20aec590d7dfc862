import type { Caller } from './calling-tab'
import type { InternalNeeds } from './internal-method'

export type CallingSession = ReturnType<typeof createCallingSession>

/**
 * The session that makes a call. When the user stops it while the call waits for a push or the tracker, the tab may
 * already have a new agent, which the call must leave alone.
 */
export function createCallingSession(
  { presentRuns, agents }: Pick<InternalNeeds, 'presentRuns' | 'agents'>,
  tabId: string,
  { run_id: runId }: Caller,
) {
  const isCurrent = () => presentRuns.get(tabId) === runId
  return {
    isCurrent,
    end(lastStatus = 'Finished'): void {
      if (isCurrent()) void agents.end(tabId, { runId, lastStatus })
    },
  }
}
