import type { PresentRuns } from '@main/core/events/tab-events'
import { findTab } from '@main/projects'
import { unstartedRunOf } from '@shared/launch-params'
import { type RunStore, storeRun } from './store-run'

export interface RecorderNeeds extends RunStore {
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
export async function storeAnswer(needs: RunStore, tabId: string, runId: string): Promise<void> {
  const run = unstartedRunOf(findTab(needs.connection, tabId)?.launch_params)
  // OpenCode reports its turn before its first answer.
  if (run) await storeRun(needs, tabId, { id: runId, state: 'answered', turn: run.turn })
}
