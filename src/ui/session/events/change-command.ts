import { errorMessageOf } from '@shared/error-message'
import { withoutFileMentions } from '@shared/file-mentions'
import { forwardedCommandOf } from '@shared/launch-params'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { instructionsMarkOf } from '@shared/unattended-prompts'
import { type AgentTab, findIssue, useBoardStore } from '@ui/project'
import { callsOf } from '@ui/shell'
import { appendMessage, createIvraMessage, useWarmingUpStore } from '../conversation'
import { adoptPullRequest, runStrategy } from '../launch'
import { findTab, log, patchTab, readTabRecord, statusText, useTabs } from '../tabs'

/** The new commands that are being prepared, by run. */
const changing = new Set<string>()

/**
 * The main process has given a running session another command, as in the hand-over from worker to reviewer. Runs that
 * command's start-up strategy and sends the agent its new instructions.
 */
export async function changeCommand(tabId: string, command: string, path: string, forwarded: boolean): Promise<void> {
  const runId = findTab(tabId)?.runId
  const key = `${tabId}:${runId}:${command}`
  if (!findTab(tabId) || changing.has(key)) return
  patchTab(tabId, { command, ...(path && { commandPath: path }) })

  const ended = new AbortController()
  const stopWatching = useTabs.subscribe(() => {
    const tab = findTab(tabId)
    if (!tab?.session || tab.runId !== runId) ended.abort()
  })
  changing.add(key)
  try {
    await readStoredTab(tabId)
    ended.signal.throwIfAborted()
    const tab = findTab(tabId)
    const obstacle = tab && obstacleOf(tab, forwarded)
    if (obstacle) log('debug', `strategy/${command}`, `strategy skipped for ${command} on tab ${tabId}: ${obstacle}`)
    else if (tab) await instructAgent(tab, command, forwarded, ended.signal)
  } catch (error) {
    const message = `strategy promise chain failed for ${command} on tab ${tabId}: ${errorMessageOf(error)}`
    log('debug', `strategy/${command}`, message)
  } finally {
    changing.delete(key)
    stopWatching()
  }
}

/** Goes on with a hand-over that the end of the page or of Ivra has cut off. */
export async function finishHandOver(tabId: string): Promise<void> {
  const { session, launchParams } = findTab(tabId) ?? {}
  const command = session && forwardedCommandOf(launchParams)
  if (command) await changeCommand(tabId, command.key, command.path, true)
}

/** Takes over what the main process changed along with the command. */
async function readStoredTab(tabId: string): Promise<void> {
  const tab = await readTabRecord(tabId)
  if (!tab) return
  const { name, role, sortOrder, launchParams, dispatchedIssueNumber, dispatchedIssueTitle } = tab
  patchTab(tabId, { name, role, sortOrder, launchParams, dispatchedIssueNumber, dispatchedIssueTitle })
}

function obstacleOf({ session, worktreePath, launchParams }: AgentTab, forwarded: boolean): string | undefined {
  if (!session) return 'no live session'
  // A page that was reloaded during a hand-over learns of it twice.
  if (forwarded && forwardedCommandOf(launchParams)?.isSent !== false) return 'its instructions were sent'
  return worktreePath ? undefined : 'no worktree path'
}

async function instructAgent(tab: AgentTab, command: string, forwarded: boolean, signal: AbortSignal): Promise<void> {
  const { id: tabId, runId, worktreePath: cwd } = tab
  const issueId = Number(tab.dispatchedIssueNumber) || undefined
  const note = (level: 'info' | 'warn', message: string) =>
    log(level, 'session/forward', `tabCommandChanged: ${message}`)
  const { startWarmingUp, clearWarmingUp } = useWarmingUpStore.getState()
  if (forwarded) {
    const title = findIssue(useBoardStore.getState(), tab.dispatchedIssueNumber ?? '')?.item.title
    if (title) patchTab(tabId, { lastStatusUpdate: statusText({ message: `Starting: ${title}`, branch: '', cwd: '' }) })
    appendMessage(tabId, createIvraMessage(`Loading new instructions for \`${command}\`…`, 'info'))
    startWarmingUp(tabId)
  }

  note('info', `running startup strategy for ${command} on tab ${tabId} (issue=${issueId ?? 'none'})`)
  const launchCommand = (name: string) =>
    note('warn', `launchCommand(${name}) called during forward on tab ${tabId} — not supported`)
  const plan = await runStrategy(command, { tabId, cwd, issueId, path: 'forward', signal, forwarded, launchCommand })
  if (!plan) {
    clearWarmingUp(tabId)
    return note('warn', `strategy for ${command} returned null (abort) on tab ${tabId}`)
  }
  note('info', `strategy for ${command} complete, sending initialMessage to tab ${tabId}`)
  if (plan.pullRequest) await adoptPullRequest(tabId, plan.pullRequest)

  const instructions = forwarded ? await loadInstructions(tab, command) : undefined
  signal.throwIfAborted()
  // One message, of which no part can be lost. Its mark keeps a replay from showing it as something that the user typed.
  const mark = forwarded && instructionsMarkOf(command)
  const texts = [instructions, plan.initialMessage].filter(Boolean).join('\n\n')
  if (texts) WindowBridge.sdk.send(tabId, mark ? `${mark}\n${texts}` : texts, runId)
  else clearWarmingUp(tabId)
}

/** The prompt of a command for a session that was started with another one. A failure is only logged. */
async function loadInstructions(tab: AgentTab, command: string): Promise<string | undefined> {
  const { id: tabId, worktreePath: directoryPath } = tab
  const issueId = Number(tab.dispatchedIssueNumber) || undefined
  try {
    const request = { directoryPath, commandName: command, tabId, issueId, forwardMode: true }
    const { prompt } = await callsOf(IvraDirectoryService).getIvraCommandPrompt(request)
    return prompt && withoutFileMentions(prompt)
  } catch (error) {
    const message = `failed to load command prompt for ${command} on tab ${tabId}: ${errorMessageOf(error)}`
    log('error', 'session/forward', `tabCommandChanged: ${message}`)
  }
}
