import type { DatabaseConnection } from '@main/core/database/connection'
import { findTab } from '@main/projects'
import { unstartedRunOf } from '@shared/launch-params'
import type { BridgeRequestHandler } from '../http-bridge'

/** Tells which agents have answered. Of those in a sandbox's terminal, Ivra sees only the tool calls, so these count too. */
export function createBegunRuns(connection: DatabaseConnection) {
  const callers = new Set<unknown>()
  return {
    noteCalls:
      (answer: BridgeRequestHandler): BridgeRequestHandler =>
      (method, args) => {
        callers.add(args.run_id)
        return answer(method, args)
      },
    hasAnswered(tabId: string): boolean {
      const run = unstartedRunOf(findTab(connection, tabId)?.launch_params)
      return !run || callers.has(run.id)
    },
  }
}
