import type { DatabaseConnection } from '@main/core/database/connection'
import type { PresentRuns } from '@main/core/events/tab-events'
import { findTab, storeLaunchParams } from '@main/projects'
import { unstartedRunOf } from '@shared/launch-params'

export interface RecorderNeeds {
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
    storeAnswer(needs.connection, tabId, id)
  }
}

export function storeAnswer(connection: DatabaseConnection, tabId: string, runId: string): void {
  const run = unstartedRunOf(findTab(connection, tabId)?.launch_params)
  // OpenCode and Codex report a turn before its first answer.
  if (run) storeLaunchParams(connection, tabId, { run: { id: runId, state: 'answered', turn: run.turn } })
}
