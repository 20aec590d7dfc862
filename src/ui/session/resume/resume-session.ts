import type { AgentRuntime } from '@shared/agent-sessions'
import { ShellType } from '@shared/schema/havrindel/v1/repository_window_pb'
import { type AgentTab, useSettingsStore } from '@ui/project'
import { loadInstructions } from '../events'
import { adoptPullRequest, runLaunch, runStrategy, startSdkAgent, startTerminalAgent } from '../launch'
import { findTab, launchParamsOf, workingDirectoryOf } from '../tabs'

type ResumeRoute = 'sdk' | 'terminal' | 'headless'

/** The tab's record names a conversation that is not running. */
export function hasSessionToResume({ session, sessionId, runtime = '' }: AgentTab): boolean {
  return !session && !!sessionId && ['claude', 'opencode', 'codex'].includes(runtime)
}

/** A tab without a stored shell type goes by the current engine setting. */
export function resumeRouteOf({ shellType, runtime }: AgentTab): ResumeRoute {
  const engine = !shellType && runtime === 'claude' && useSettingsStore.getState().global?.anthropicEngine
  if (shellType === ShellType.CLAUDE || engine === 'cli_terminal') return 'terminal'
  return shellType === ShellType.CLAUDE_HEADLESS_PTY || engine === 'cli_chat' ? 'headless' : 'sdk'
}

/** Answers whether the session runs again. Starts nothing when the tab has given that session up meanwhile. */
export async function resumeSession(tab: AgentTab, route: ResumeRoute): Promise<boolean> {
  const { id: tabId, sessionId: resumeSessionId } = tab
  if (findTab(tabId)?.sessionId !== resumeSessionId) return false
  const cwd = workingDirectoryOf(tab)
  await runLaunch(tabId, async (signal) => {
    if (route !== 'sdk')
      return startTerminalAgent({ tabId, cwd, resumeSessionId, headless: route === 'headless' }, signal)
    const { run: _, ...params } = launchParamsOf(tab)
    // A plain chat was started without a role. After a hand-over the stored role is still "worker".
    const role = tab.role === 'admin' && !params.role && !params.commandPath ? undefined : tab.role
    const runtime = tab.runtime as AgentRuntime
    const wasHandedOver = role === 'reviewer' && params.role === 'worker'
    const initialMessage = wasHandedOver ? await repeatReviewTask(tab, cwd, signal) : undefined
    const request = { ...params, tabId, worktreePath: cwd, role, runtime, resumeSessionId }
    return startSdkAgent({ ...request, ...(initialMessage && { initialMessage }) }, signal)
  })
  return !!findTab(tabId)?.session
}

/**
 * After a hand-over the review's instructions and task wait behind the worker's last turn. Nobody can tell whether they
 * reached the agent before the program ended, so both are sent again: Claude Code resumes a conversation with the system
 * prompt that it began with, which is the worker's.
 */
async function repeatReviewTask(tab: AgentTab, cwd: string, signal: AbortSignal): Promise<string | undefined> {
  const issueId = Number(tab.dispatchedIssueNumber)
  const run = { tabId: tab.id, cwd, issueId, path: 'forward', forwarded: true, isSilent: true, signal } as const
  const plan = await runStrategy('review', run)
  if (plan?.pullRequest) adoptPullRequest(tab.id, plan.pullRequest)
  return plan ? [await loadInstructions(tab, 'review'), plan.initialMessage].filter(Boolean).join('\n\n') : undefined
}
