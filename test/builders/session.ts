import { create } from '@bufbuild/protobuf'
import type { AttachedProject, LiveSession } from '@shared/agent-sessions'
import {
  RepositoryWindowService,
  type RepositoryWindowTab,
  RepositoryWindowTabSchema,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import { SettingsSchema } from '@shared/schema/havrindel/v1/settings_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import type { BridgeMember } from '@shared/window-bridge/members'
import { useBoardStore, useSettingsStore } from '@ui/project'
import { getConversation } from '@ui/session/conversation'
import { followProject } from '@ui/session/follow-project'
import { useTabs } from '@ui/session/tabs'
import { type GlobalSettings, normalizeSettings } from '@ui/settings'
import { expect, onTestFinished } from 'vitest'
import { createBoardItem, createWorkflow } from './board'
import { mainProcess } from './page-main-process'

export type TabFields = Partial<Omit<RepositoryWindowTab, '$typeName' | '$unknown'>> & { id: string; role: string }

interface SessionOptions {
  running?: Partial<AttachedProject>
  activeTabId?: string
  settings?: Partial<GlobalSettings>
  /** Changes the main process's answers before the page starts. */
  prepare?(): void
}

/** Runs a project's whole session client against a stand-in main process, and waits for the dispatch gate to open. */
export async function openSession(tabs: TabFields[], options?: SessionOptions) {
  const stored = startSession(tabs, options)
  await gateOpened()
  return stored
}

/** Answers the stored tab records by id, which the page's calls keep up to date. */
export function startSession(tabs: TabFields[], { running, activeTabId, settings, prepare }: SessionOptions = {}) {
  mainProcess.sent.length = 0
  const stored = answerTabCalls(tabs)
  answerLaunchRequests()
  answerAttach(running)
  prepare?.()
  useSettingsStore.setState({ global: { ...normalizeSettings(create(SettingsSchema)), ...settings } })
  useBoardStore.setState(useBoardStore.getInitialState())
  useBoardStore.getState().setWorkflow(createWorkflow(), 'shop')
  onTestFinished(followProject({ id: 'shop', directoryPath: '/shop', vcsUsername: 'ada', activeTabId }))
  return stored
}

export const gateOpened = () => expect.poll(() => useTabs.getState().resumePhaseComplete, { interval: 2 }).toBe(true)

export function answerAttach(running: Partial<AttachedProject> = {}): void {
  mainProcess.answer('sdk.attach', () => ({
    sessions: [],
    starting: [],
    terminals: [],
    approvals: [],
    questions: [],
    ...running,
  }))
}

export function liveSession(tabId: string): LiveSession {
  return {
    tabId,
    runtime: 'claude',
    isTurnRunning: false,
    failures: [],
    replay: { tabId, messages: [], isReplay: true },
  }
}

/** The arguments of each time that the page used this member, without optional last ones that were not given. */
export const sentTo = (member: BridgeMember) =>
  mainProcess.sent
    .filter(([name]) => name === member)
    .map(([, ...args]) => args.slice(0, args.findLastIndex((argument) => argument !== undefined) + 1))

export const chatOf = (tabId: string) => getConversation(tabId).messages.map(({ content }) => content)

/** Lets everything run that does not wait for a timer or a held answer. */
export const settle = () => new Promise((resolve) => setTimeout(resolve))

/** Keeps the answers to a request back until the returned function is called. */
export function holdAnswer(member: BridgeMember): (answer?: unknown) => Promise<unknown> {
  let release: (answer: unknown) => void
  const held = new Promise((resolve) => (release = resolve))
  mainProcess.answer(member, () => held)
  return (answer) => {
    release(answer)
    return settle()
  }
}

function answerTabCalls(tabs: TabFields[]): Map<string, RepositoryWindowTab> {
  const stored = new Map<string, RepositoryWindowTab>()
  const add = (fields: TabFields) => {
    const tab = create(RepositoryWindowTabSchema, { name: fields.id, worktreePath: `/trees/${fields.id}`, ...fields })
    stored.set(tab.id, tab)
    return { tab }
  }
  const change = (tabId: string, fields: object) => {
    const tab = stored.get(tabId)
    return { tab: tab && Object.assign(tab, fields) }
  }
  for (const tab of tabs) add(tab)

  let created = 0
  const { method } = RepositoryWindowService
  mainProcess.answerCall(method.listTabs, () => ({ tabs: [...stored.values()] }))
  mainProcess.answerCall(method.createTab, ({ name, role, launchParams }) =>
    add({ id: `new-${++created}`, name, role, launchParams }),
  )
  mainProcess.answerCall(method.updateTabLaunchParams, ({ tabId, launchParams }) => change(tabId, { launchParams }))
  mainProcess.answerCall(method.updateTab, ({ $typeName, tabId, ...fields }) => change(tabId, fields))
  mainProcess.answerCall(method.renameTab, ({ tabId, name }) => change(tabId, { name }))
  mainProcess.answerCall(method.updateTabSessionId, ({ tabId, sessionId }) => change(tabId, { sessionId }))
  mainProcess.answerCall(method.updateTabPrNumber, ({ tabId, prNumber }) => change(tabId, { prNumber }))
  mainProcess.answerCall(method.clearDispatchAndSession, ({ tabId }) =>
    change(tabId, {
      sessionId: undefined,
      launchParams: undefined,
      dispatchedIssueNumber: '',
      dispatchedIssueTitle: '',
    }),
  )
  mainProcess.answerCall(method.deleteTab, ({ tabId }) => {
    stored.delete(tabId)
    return {}
  })
  for (const call of [method.setActiveTab, method.reorderTabs, method.updateTabStatus]) {
    mainProcess.answerCall(call, () => ({}))
  }
  return stored
}

/** A local project with clean worktrees, in which every issue is in progress and every start succeeds. */
function answerLaunchRequests(): void {
  mainProcess.answerCall(IvraDirectoryService.method.getIvraCommandPrompt, ({ commandName }) => ({
    prompt: `Prompt of ${commandName}`,
  }))
  mainProcess.answer('checkMcpBridge', () => ({ ready: true, socketPath: '/bridge' }))
  mainProcess.answer('getMcpSocketPath', () => '/bridge')
  mainProcess.answer('terminal.getAgentOptions', () => ({ args: [], files: {}, instructions: '', platform: 'linux' }))
  mainProcess.answer('fs.exists', () => true)
  mainProcess.answer('drafts.read', () => ({ text: '', attachments: [], answers: {} }))
  mainProcess.answer('pr.listPendingMerges', () => [])
  mainProcess.answer('pr.addPendingMerge', () => {})
  mainProcess.answer('pr.removePendingMerge', () => {})
  mainProcess.answer('sdk.ensureWorktree', () => {})
  mainProcess.answer('sdk.spawn', () => {})
  mainProcess.answer('dispatch.isStillQueued', () => true)
  mainProcess.answer('sdk.isActive', () => false)
  mainProcess.answer('git.getWorkBase', () => ({ branch: 'main', ref: 'main', isRemote: false }))
  mainProcess.answer('git.checkWorktree', () => ({ isDirty: false }))
  mainProcess.answer('git.resetWorktree', () => ({ kept: [] }))
  mainProcess.answer('git.stashAndReset', () => ({ kept: [] }))
  mainProcess.answer('startup.exec', () => ({ stdout: '', stderr: '', exitCode: 0 }))
  mainProcess.answer('tracker.findPrForIssue', () => null)
  mainProcess.answer('tracker.getIssue', ({ issueNumber }) => ({
    ...createBoardItem(Number(issueNumber), 'In Progress'),
    body: '',
  }))
  mainProcess.answer('workflows.getRoleStatuses', (_, queue) => (queue === 'in_progress' ? ['In Progress'] : ['To Do']))
}
