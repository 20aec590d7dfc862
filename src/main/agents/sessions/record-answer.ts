import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import type { PresentRuns } from '@main/core/events/tab-events'
import { findTab } from '@main/projects'
import { type AskedRun, parseLaunchParams, unstartedRunOf } from '@shared/launch-params'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'

export interface RecorderNeeds {
  registry: ServiceRegistry
  connection: DatabaseConnection
  presentRuns: PresentRuns
}

/**
 * Stores that a run's agent has answered. From then on the conversation holds the task, and a restart resumes it instead
 * of beginning the run anew.
 */
export function createAnswerRecorder(needs: RecorderNeeds): (tabId: string) => void {
  const answered = new Set<string>()
  return (tabId) => {
    const id = needs.presentRuns.get(tabId)
    if (!id || answered.has(id)) return
    answered.add(id)
    void storeAnswer(needs, tabId, id)
  }
}

/** Never fails. */
export async function storeAnswer(
  { registry, connection }: Pick<RecorderNeeds, 'registry' | 'connection'>,
  tabId: string,
  runId: string,
): Promise<void> {
  const stored = findTab(connection, tabId)?.launch_params
  if (!unstartedRunOf(stored)) return
  const params = parseLaunchParams(stored)
  // OpenCode reports its turn before its first answer.
  const run: AskedRun = { id: runId, state: 'answered', turn: params.run?.turn }
  const launchParams = JSON.stringify({ ...params, run })
  await callsOf(registry, RepositoryWindowService)
    .updateTabLaunchParams({ tabId, launchParams })
    .catch(() => {})
}
