import type { RunReference } from '@shared/agent-sessions'
import { finishHandOver } from '../events'
import { adoptStart, relaunchCommands } from '../launch'
import { findTab, isPersistentTab, refreshTabs } from '../tabs'
import { resumeOnActivation } from './resume-on-activation'
import { resumeWorker } from './resume-on-start'

/** Takes over a start that was under way when the page loaded. */
export async function followStart(run: RunReference): Promise<void> {
  const hasFailed = await adoptStart(run)
  void finishHandOver(run.tabId)
  if (!hasFailed) return
  // The record of a command's tab says why. A worker or reviewer tries again.
  await refreshTabs().catch(() => {})
  const tab = findTab(run.tabId)
  if (!tab) return
  if (isPersistentTab(tab)) return resumeWorker(tab)
  relaunchCommands([tab])
  await resumeOnActivation(tab)
}
