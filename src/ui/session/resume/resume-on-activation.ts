import { isPrNotFoundError } from '@shared/error-message'
import type { AgentTab } from '@ui/project'
import { dismissUnlessInUse, hydratePrAssociation } from '../launch'
import { findTab, isLaunching, isPersistentTab, log, patchTab, setResumeTried, tabCalls, useTabs } from '../tabs'
import { chatRouteOf, hasSessionToResume, resumeSession } from './resume-session'

const isActive = (tabId: string) => useTabs.getState().activeTabId === tabId

/** The user has opened this tab: takes its earlier session up again, and fetches its pull request. */
export async function resumeOnActivation(tab: AgentTab): Promise<void> {
  await Promise.allSettled([resume(tab), restorePullRequest(tab)])
}

async function resume(tab: AgentTab): Promise<void> {
  const { id, role } = tab
  const mayResume = (role === 'admin' || isPersistentTab(tab)) && !useTabs.getState().triedResumes.has(id)
  if (!mayResume || !hasSessionToResume(tab)) return
  if (tab.isCompleted) {
    if (role !== 'admin') return
    setResumeTried(id, true)
    return dismissUnlessInUse(id)
  }

  const route = chatRouteOf(tab)
  const isRunning = route === 'sdk' ? WindowBridge.sdk.isActive(id) : WindowBridge.terminal.isActive(id)
  if ((await isRunning) || !isActive(id) || isTakenOver(tab)) return
  setResumeTried(id, true)
  log(
    'info',
    'resume/activation-spawn',
    `Activation-resume #${tab.dispatchedIssueNumber || '?'} on ${tab.name} (${id})`,
  )
  if (!(await resumeSession(tab, route))) setResumeTried(id, false)
}

/** After a failed resume the issue may have been dispatched again, and two agents must not work on it. */
function isTakenOver(tab: AgentTab): boolean {
  if (!isPersistentTab(tab) || !tab.dispatchedIssueNumber) return false
  const holders = useTabs.getState().tabs.filter((other) => other.dispatchedIssueNumber === tab.dispatchedIssueNumber)
  return holders.some((other) => isPersistentTab(other) && (other.session || isLaunching(other.id)))
}

async function restorePullRequest({ id, prNumber, pullRequest }: AgentTab): Promise<void> {
  if (!prNumber || pullRequest?.details) return
  try {
    await hydratePrAssociation(id, prNumber)
  } catch (error) {
    if (!isPrNotFoundError(error) || !isActive(id) || findTab(id)?.prNumber !== prNumber) return
    patchTab(id, { prNumber: undefined, pullRequest: undefined })
    await tabCalls.updateTabPrNumber({ tabId: id })
  }
}
