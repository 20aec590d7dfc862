// @vitest-environment happy-dom
import type { SdkSpawnRequest } from '@shared/agent-sessions'
import { CONNECTION_LOST } from '@shared/error-message'
import { TabType } from '@shared/schema/havrindel/v1/repository_window_pb'
import { useBoardStore } from '@ui/project'
import { expect, it } from 'vitest'
import { createAgentTab, createBoardItem } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { chatOf, holdAnswer, liveSession, openSession, sentTo, settle } from '../../../../test/builders/session'
import { approveSdkTool, getConversation, useWarmingUpStore } from '../conversation'
import { findTab, handleTabClick, isLaunching, useTabs } from '../tabs'
import { endSession } from './end-session'
import { launchSession } from './launch-session'
import { resolveDirtyWorktree, useDirtyWorktreeQueue } from './prepare-worktree'
import { buildIdentityPreflight } from './terminal-preflight'

const ada = { id: 'ada', role: 'worker' }
const fail = (message: string) => () => Promise.reject(new Error(message))

it('records the issue, resets the worktree, says where its work was kept, and starts one agent', async () => {
  const stored = await openSession([{ ...ada, dispatchedIssueUri: 'former', sessionId: 'former' }])
  const kept = [{ kind: 'commits', ref: 'refs/ivra/saved/abc', restoreCommand: 'git branch saved abc' }]
  mainProcess.answer('git.resetWorktree', () => ({ kept }))

  await Promise.all([launchSession('ada', 5, 'Add a basket'), launchSession('ada', 6, 'Another')])
  await launchSession('ada', 7, 'A third')

  const initialMessage = expect.stringMatching(/^\[route:work\]/)
  expect(sentTo('sdk.spawn')).toMatchObject([
    [{ worktreePath: '/trees/ada', role: 'worker', issueId: 5, initialMessage }],
  ])
  expect(findTab('ada')).toMatchObject({ session: { sdk: true }, dispatchedIssueNumber: '5', command: 'work' })
  expect(stored.get('ada')).toMatchObject({ dispatchedIssueNumber: '5', dispatchedIssueUri: '', sessionId: undefined })
  expect(chatOf('ada').join()).toContain('git branch saved abc')
})

it('gives the tab the pull request that its worker revises', async () => {
  const stored = await openSession([ada])
  const url = 'https://example.com/8'
  mainProcess.answer('tracker.findPrForIssue', () => ({ prNumber: 8, headRefName: 'feature', url }))
  await launchSession('ada', 5)
  expect(stored.get('ada')).toMatchObject({ prNumber: 8, prUrl: url })
  expect(findTab('ada')?.pullRequest).toMatchObject({ number: 8, url })
})

it('links the session to the issue on the board', async () => {
  const stored = await openSession([ada])
  useBoardStore.setState({ items: [createBoardItem(5, 'To Do', { ivraUri: 'ivra://shop/5' })] })
  await launchSession('ada', 5)
  expect(stored.get('ada')?.dispatchedIssueUri).toBe('ivra://shop/5')
})

it('starts the agent with the error when the strategy throws', async () => {
  await openSession([ada])
  mainProcess.answer('startup.exec', fail('git is missing'))
  await launchSession('ada', 5)
  expect(sentTo('sdk.spawn')).toMatchObject([[{ initialMessage: '[route:startup-error] work\ngit is missing' }]])
  expect(sentTo('updateTabStatus')).toEqual([['ada', 'Could not start: git is missing']])
})

it.each([
  { fault: 'a failed request', says: 'Failed to start session: no claude', spawn: fail('no claude') },
  {
    fault: 'a failed preflight',
    says: 'Docker is not running',
    spawn: ({ runId }: SdkSpawnRequest) =>
      mainProcess.push('sdk.onError', {
        ...{ tabId: 'ada', runId },
        error: { code: 'SANDBOX_PREFLIGHT_FAILED', message: 'Docker is not running' },
      }),
  },
  {
    fault: 'an agent that exits at once',
    says: 'Failed to start session: The agent exited right after it started.',
    spawn: ({ runId }: SdkSpawnRequest) => mainProcess.push('sdk.onComplete', { tabId: 'ada', runId }),
  },
])('leaves the tab without a session after $fault, and says why', async ({ spawn, says }) => {
  await openSession([ada])
  mainProcess.answer('sdk.spawn', spawn)
  await expect(launchSession('ada', 5)).rejects.toThrow(says.replace('Failed to start session: ', ''))
  expect([findTab('ada')?.session, isLaunching('ada'), chatOf('ada').at(-1)]).toEqual([undefined, false, says])
  expect(useWarmingUpStore.getState().tabs.has('ada')).toBe(false)
  expect(getConversation('ada').messages.some(({ learningCommand }) => learningCommand)).toBe(false)
})

it.each([true, false])(
  'asks the main process when the connection breaks during a start: it runs: %s',
  async (isRunning) => {
    const stored = await openSession([ada])
    const loseConnection = fail(CONNECTION_LOST)
    mainProcess.answer('sdk.spawn', loseConnection)
    mainProcess.answer('sdk.attachStarted', () => {
      mainProcess.answer('sdk.attachStarted', () =>
        isRunning ? { ...liveSession('ada'), runId: findTab('ada')?.runId } : null,
      )
      return loseConnection()
    })
    const launched = launchSession('ada', 5)
    await (isRunning ? launched : expect(launched).rejects.toThrow(CONNECTION_LOST))
    expect(findTab('ada')?.session).toEqual(isRunning ? { sdk: true } : undefined)
    expect(stored.get('ada')?.launchParams?.includes('failed')).toBe(!isRunning)
  },
)

it('starts an agent although a message to it came too early', async () => {
  await openSession([ada])
  mainProcess.answer('sdk.spawn', ({ runId }) => {
    mainProcess.push('sdk.onError', { tabId: 'ada', runId, error: { code: 'NO_SESSION', message: 'No session' } })
  })
  await launchSession('ada', 5)
  expect(findTab('ada')?.session).toEqual({ sdk: true })
})

it("keeps the new dispatch when the stopped session's completion arrives late", async () => {
  const stored = await openSession([ada])
  await launchSession('ada', 5)
  const stopped = { tabId: 'ada', runId: findTab('ada')?.runId }
  endSession('ada')
  mainProcess.answer('sdk.spawn', () => mainProcess.push('sdk.onComplete', stopped))
  await launchSession('ada', 6)
  mainProcess.push('sdk.onComplete', stopped)
  expect(findTab('ada')).toMatchObject({ session: { sdk: true }, dispatchedIssueNumber: '6', isCompleted: false })
  expect(stored.get('ada')?.dispatchedIssueNumber).toBe('6')
})

it.each([
  { during: 'git.checkWorktree', answer: { isDirty: false }, resets: 0, spawns: 0 },
  { during: 'tracker.findPrForIssue', answer: null, resets: 1, spawns: 0 },
  { during: 'startup.exec', answer: { stdout: '', stderr: '', exitCode: 1 }, resets: 1, spawns: 0 },
  { during: 'sdk.spawn', answer: undefined, resets: 1, spawns: 1 },
] as const)('leaves no agent running when the user stops the tab during $during', async (step) => {
  const stored = await openSession([ada])
  const release = holdAnswer(step.during)
  const launch = launchSession('ada', 5)
  await settle()
  endSession('ada')
  const commands = sentTo('startup.exec').length
  // Until its steps have ended, the worktree is not free for another issue.
  expect(isLaunching('ada')).toBe(true)
  expect(sentTo('startup.cancelTransfer')).toEqual(step.during === 'startup.exec' ? [['/trees/ada']] : [])
  await release(step.answer)
  await launch

  const counts = (['git.resetWorktree', 'sdk.spawn', 'sdk.kill', 'startup.exec'] as const).map(
    (one) => sentTo(one).length,
  )
  expect(counts).toEqual([step.resets, step.spawns, step.spawns, commands])
  expect([findTab('ada')?.session, stored.get('ada')?.dispatchedIssueNumber]).toEqual([undefined, ''])
})

it('asks about uncommitted changes in order, and withdraws the question of a stopped tab', async () => {
  const ids = ['ada', 'bob', 'cy', 'dee']
  const tabs = ids.map((id) => ({ id, role: 'worker' }))
  await openSession(tabs, { settings: { autoDiscardWorktreeChanges: false } })
  mainProcess.answer('git.checkWorktree', () => ({ isDirty: true }))
  const launches = ids.map((id, index) => launchSession(id, index + 1))
  await settle()
  endSession('bob')
  expect(useDirtyWorktreeQueue.getState().dirtyWorktreeQueue.map(({ tabName }) => tabName)).toEqual([
    'ada',
    'cy',
    'dee',
  ])

  resolveDirtyWorktree({ type: 'stash', name: 'mine' })
  resolveDirtyWorktree(null)
  resolveDirtyWorktree({ type: 'discard' })
  await Promise.all(launches)
  expect(sentTo('git.stashAndReset')).toEqual([['/trees/ada', 'mine']])
  expect(sentTo('git.resetWorktree')).toEqual([['/trees/dee']])
  expect(ids.filter((id) => findTab(id)?.session)).toEqual(['ada', 'cy', 'dee'])
})

it('gives a headless terminal its prompt and first message, and answers its permission request as a question', async () => {
  await openSession([ada], { settings: { anthropicEngine: 'cli_chat' } })
  await launchSession('ada', 5)
  const optionFiles = { 'append-system-prompt-file': 'Prompt of work' }
  const env = { TAB_ID: 'ada', HAVRINDEL_SOCKET: '/bridge' }
  expect(sentTo('terminal.spawn')).toMatchObject([[{ cwd: '/trees/ada', directExec: true, optionFiles, env }]])
  expect(sentTo('sdk.send')).toEqual([['ada', expect.stringMatching(/^\[route:work\]/), findTab('ada')?.runId]])

  const request = { toolName: 'Bash', input: { command: 'ls' } }
  mainProcess.push('sdk.onQuestion', { tabId: 'ada', id: 'q1', toolName: 'havrindel_permission', request })
  expect(findTab('ada')?.notificationState).toBe('permission_prompt')
  approveSdkTool('ada', 'q1', { behavior: 'deny', message: 'No' })
  expect(sentTo('sdk.answer')).toEqual([['ada', 'q1', { behavior: 'deny', message: 'No', toolName: 'Bash' }]])
  expect(findTab('ada')?.notificationState).toBeUndefined()

  const error = { code: 'TERMINAL_FAILED' as const, message: 'Claude Code has ended with exit status 1.' }
  mainProcess.push('sdk.onError', { tabId: 'ada', error })
  mainProcess.push('terminal.onExit', 'ada', 1)
  const ended = { session: undefined, dispatchedIssueNumber: '', notificationState: 'turn_failed' }
  expect(findTab('ada')).toMatchObject(ended)
  expect(getConversation('ada').messages.at(-1)?.content).toBe(error.message)
  handleTabClick({ id: 'ada' })
  expect(useTabs.getState().activeTabId).toBe('ada')
})

it.each([
  { exitCode: 1, status: 'Stopped by an error' },
  { exitCode: 143, status: 'Interrupted' },
])('says "$status" when the agent in a terminal has ended with exit status $exitCode', async ({ exitCode, status }) => {
  await openSession([ada], { settings: { anthropicEngine: 'cli_terminal' } })
  await launchSession('ada', 5)
  const error = { code: 'TERMINAL_FAILED' as const, message: 'Claude Code has ended.' }
  mainProcess.push('sdk.onError', { tabId: 'ada', error })
  mainProcess.push('terminal.onExit', 'ada', exitCode)
  expect(findTab('ada')).toMatchObject({
    notificationState: 'turn_failed',
    lastStatusUpdate: expect.stringMatching(status),
  })
})

it.each([
  ['ada/worker-2', 'ada', 'AGENT_ID=ada/worker-2 IS_WORKTREE=true CURRENT_HUMAN=ada CURRENT_AGENT=worker-2'],
  ['', 'ada', 'AGENT_ID=ada/worker-1 IS_WORKTREE=true CURRENT_HUMAN=ada CURRENT_AGENT=worker-1'],
  ['', '', 'AGENT_ID=worker-1 IS_WORKTREE=true CURRENT_HUMAN= CURRENT_AGENT=worker-1'],
])('identifies a terminal agent on branch "%s" for user "%s"', (baseBranch, user, fields) => {
  const tab = createAgentTab('t1', 'worker', { baseBranch, type: TabType.WORKTREE, worktreePath: '/trees/t1' })
  expect(buildIdentityPreflight(tab, user, 5)).toBe(`TAB_ID=t1 ${fields} AGENT_BRANCH=${baseBranch} ISSUE_ID=5`)
})
