import { isIssueNotFoundError } from '@shared/error-message'
import type { TrackerParams } from '@shared/issues'
import { isGivenUpTurn, unstartedRunOf } from '@shared/launch-params'
import { type AgentTab, useBoardStore } from '@ui/project'
import { giveIssueBack } from '../dispatch'
import { NO_SESSION_RESULTS, relaunch, relaunchCommands } from '../launch'
import {
  clearDispatchAndSession,
  findTab,
  isLaunching,
  isPersistentTab,
  launchParamsOf,
  log,
  patchTab,
  setResumeTried,
  useTabs,
} from '../tabs'
import { chatRouteOf, hasSessionToResume, resumeRouteOf, resumeSession } from './resume-session'

/** One tracker that does not answer must not keep the dispatch gate closed. */
const RESUME_SETTLE_TIMEOUT_MS = 30_000

/** Resumes, or frees, every worker and reviewer that was on an issue when the window closed. Never fails. */
export async function resumeOnStart(trackerParams: TrackerParams): Promise<void> {
  const { tabs } = useTabs.getState()
  const candidates = tabs.filter(isResumeCandidate)
  log(
    'info',
    'resume/candidates',
    `[resume] found ${candidates.length} resume candidate(s)`,
    tabs.map(({ id, name, role, runtime, shellType, sessionId, dispatchedIssueNumber, session }) => {
      return { id, name, role, runtime, shellType, sessionId, dispatchedIssueNumber, isLive: !!session }
    }),
  )

  relaunchCommands(tabs.filter((tab) => launchParamsOf(tab).issueId))
  const deadline = new AbortController()
  const timer = setTimeout(() => deadline.abort(), RESUME_SETTLE_TIMEOUT_MS)
  await Promise.race([
    Promise.allSettled(candidates.map((tab) => runResumePipeline(tab, trackerParams, deadline.signal))),
    new Promise((resolve) => deadline.signal.addEventListener('abort', resolve)),
  ])
  clearTimeout(timer)
}

/** Brings back what a chat had asked, or its notice that the agent was interrupted, before the user opens the chat. */
export function resumeCutOffChats(tabs: AgentTab[]): void {
  for (const tab of tabs) {
    const { turn } = launchParamsOf(tab).run ?? {}
    const isCutOff = turn && !isGivenUpTurn(turn) && tab.role === 'admin' && !tab.isCompleted
    if (!isCutOff || !hasSessionToResume(tab)) continue
    setResumeTried(tab.id, true)
    void resumeSession(tab, chatRouteOf(tab)).then((isRunning) => isRunning || setResumeTried(tab.id, false))
  }
}

/** Resumes, or frees, a worker or reviewer that has failed to start since. Before the tracker is known, the scan does. */
export async function resumeWorker(tab: AgentTab): Promise<void> {
  const { trackerParams } = useBoardStore.getState()
  if (trackerParams && isResumeCandidate(tab)) await runResumePipeline(tab, trackerParams)
}

const isResumeCandidate = (tab: AgentTab) => isPersistentTab(tab) && !tab.session && !!tab.dispatchedIssueNumber

async function runResumePipeline(tab: AgentTab, trackerParams: TrackerParams, deadline?: AbortSignal): Promise<void> {
  const subject = `#${tab.dispatchedIssueNumber} on ${tab.name} (${tab.id})`
  log('info', 'resume/start', `Resuming ${subject}`)
  const obstacle = await findObstacle(tab, trackerParams)

  // The user may have stopped or opened the tab while the tracker was asked.
  const now = findTab(tab.id)
  if (deadline?.aborted || !now || now.sessionId !== tab.sessionId || now.session || isLaunching(tab.id)) return
  const isUnstarted = unstartedRunOf(tab.launchParams) !== undefined
  if (obstacle || (!isUnstarted && !hasSessionToResume(tab))) {
    log('warn', 'resume/bail', `Not resuming ${subject}: ${obstacle ?? 'it has no session'}`)
    await freeTab(tab.id)
  } else if (isUnstarted)
    await relaunch(tab.id).catch((error) => giveIssueBack(tab.id, tab.dispatchedIssueNumber, error))
  else if (await resumeSession(tab, resumeRouteOf(tab))) log('info', 'resume/spawn-ok', `Resumed ${subject}`)
  else log('error', 'resume/spawn-error', `Could not resume ${subject}`)
}

/** The reason for not resuming the tab's session, if any. A tracker that cannot be reached is none. */
async function findObstacle(tab: AgentTab, trackerParams: TrackerParams): Promise<string | undefined> {
  const { id, role, worktreePath, dispatchedIssueNumber } = tab
  const issueNumber = Number(dispatchedIssueNumber)
  if (!Number.isFinite(issueNumber)) return 'the issue has no number'
  if (!worktreePath || !(await WindowBridge.fs.exists(worktreePath)))
    return `worktree not found on disk: ${worktreePath}`
  try {
    const { status } = await WindowBridge.tracker.getIssue({ ...trackerParams, issueNumber })
    // A worker's issue leaves the worker queue as soon as the agent claims it.
    const queues = role === 'worker' ? ['worker', 'in_progress'] : [role]
    const allowed = (await Promise.all(queues.map((queue) => WindowBridge.workflows.getRoleStatuses(id, queue)))).flat()
    return allowed.includes(status) ? undefined : `status mismatch: issueStatus="${status}" allowed=${allowed}`
  } catch (error) {
    return isIssueNotFoundError(error) ? 'issue not found in tracker' : undefined
  }
}

function freeTab(tabId: string): Promise<void> {
  patchTab(tabId, {
    ...NO_SESSION_RESULTS,
    workingDir: undefined,
    gitBranch: undefined,
    command: undefined,
    commandPath: undefined,
    spawnModel: undefined,
    spawnRuntime: undefined,
  })
  return clearDispatchAndSession(tabId)
}
