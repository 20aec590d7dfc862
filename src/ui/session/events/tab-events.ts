import { create } from '@bufbuild/protobuf'
import type { RunReference } from '@shared/agent-sessions'
import { RepositoryWindowTabSchema, TabType } from '@shared/schema/havrindel/v1/repository_window_pb'
import { ATTENTION_TYPES, type IvraEventType } from '@shared/tab-event-bodies'
import { parseStatusUpdate } from '@shared/tab-status'
import { normalizeTab } from '@ui/project'
import {
  createLearningPlaceholder,
  endTurn,
  getConversation,
  markFailedTurn,
  putArtifact,
  setMessages,
  useWarmingUpStore,
} from '../conversation'
import { markOfOpenPrompt, statusOfOpenPrompt } from '../conversation/stores/prompt-mark'
import { adoptStart, hydratePrAssociation, relaunchCommands } from '../launch'
import {
  appendTab,
  dropTab,
  findTab,
  isFromPresentRun,
  patchTab,
  refreshTabs,
  setActiveView,
  statusText,
  tabCalls,
  updateTab,
  useTabs,
} from '../tabs'
import { changeCommand } from './change-command'

/** Applies what agents and the main process announce about tabs. `followBoardEvents` handles issues and the workflow. */
export function followTabEvents(): () => void {
  return WindowBridge.onIvraEvent((event) => {
    if (isFromPresentRun(event)) handlers[event.type as IvraEventType]?.(event.tabId, event.body)
  })
}

type Body = Record<string, unknown>

// Agents can send events of their own, so every field of a body is checked.
const text = (value: unknown) => (typeof value === 'string' ? value : '')
const isIssueOrPrNumber = (value: unknown): value is number => Number.isInteger(value) && (value as number) > 0

const handlers: Partial<Record<IvraEventType, (tabId: string, body: Body) => void>> = {
  'ivra.v1.statusUpdate': updateStatus,

  'ivra.v1.needsAttention'(tabId, { message, notificationType: type }) {
    const notificationType = ATTENTION_TYPES.find((known) => known === type)
    const { session, notificationState } = findTab(tabId) ?? {}
    const { pty, sdk } = session ?? {}
    // The user is looking at the terminal that asks.
    const isSeen = notificationType === 'permission_prompt' && pty && !sdk && useTabs.getState().activeTabId === tabId
    // An agent that has left its issue behind also reports that it has finished.
    const isFailed = notificationType === 'idle_prompt' && notificationState === 'turn_failed'
    // The user has answered one of several approvals.
    const waiting = notificationType ? undefined : markOfOpenPrompt(tabId)
    const status = waiting ? statusOfOpenPrompt(tabId) : text(message)
    patchTab(tabId, {
      lastStatusUpdate: statusText({ message: status, branch: '', cwd: '' }),
      ...(!isSeen && !isFailed && { notificationState: notificationType ?? waiting }),
    })
  },

  'ivra.v1.tabRenamed'(tabId, { name }) {
    if (text(name)) patchTab(tabId, { name: text(name) })
  },

  'ivra.v1.pullRequestAssociated'(tabId, { number, url, wasRead }) {
    const tab = findTab(tabId)
    if (!isIssueOrPrNumber(number) || !tab) return
    const prWasRead = wasRead === true
    patchTab(tabId, { prNumber: number, prWasRead })
    // The address first: a number without one means a pull request that Ivra keeps itself.
    if (text(url) || tab.prNumber !== number) void updateTab(tabId, { prUrl: text(url) })
    tabCalls.updateTabPrNumber({ tabId, prNumber: number, prWasRead }).catch(() => {})
    hydratePrAssociation(tabId, number, text(url)).catch(() => {})
  },

  'ivra.v1.issueAssociated': associateIssue,

  'ivra.v1.artifactComposed'(tabId, { artifactId, title, content }) {
    if (!text(artifactId) || !text(content) || !findTab(tabId)) return
    putArtifact(tabId, text(artifactId), { title: text(title), content })
  },

  'ivra.v1.tabCreated': (_, body) => addCreatedTab(body),

  'ivra.v1.tabDeleted': (_, { tabId }) => dropTab(text(tabId)),

  'ivra.v1.tabCommandChanged'(_, { tabId, commandKey, commandPath, forwarded }) {
    if (text(commandKey)) void changeCommand(text(tabId), text(commandKey), text(commandPath), forwarded === true)
  },
}

function updateStatus(tabId: string, body: Body): void {
  const tab = findTab(tabId)
  if (!tab) return
  const [message, branch, cwd] = [text(body.message), text(body.branch), text(body.cwd)]
  const isHidden = body.hide_from_activity === true
  // The page reports an edit late, when the agent may already wait for its next permission, or have failed.
  const { notificationState: mark } = tab
  if (isHidden && (mark === 'permission_prompt' || mark === 'structured_choice' || mark === 'turn_failed')) return
  const last = parseStatusUpdate(tab.lastStatusUpdate)
  const isRepeated =
    last?.message === message &&
    text(last.branch) === branch &&
    text(last.cwd) === cwd &&
    !!last.hide_from_activity === isHidden
  if (!isRepeated) {
    const status = { message, branch, cwd, ...(isHidden && { hide_from_activity: true }) }
    patchTab(tabId, { lastStatusUpdate: statusText(status) })
  }
  if ((cwd && cwd !== tab.workingDir) || (branch && branch !== tab.gitBranch)) {
    void updateTab(tabId, { ...(cwd && { workingDir: cwd }), ...(branch && { gitBranch: branch }) })
  }
}

function associateIssue(tabId: string, { number, title: givenTitle }: Body): void {
  const tab = findTab(tabId)
  if (!tab || !isIssueOrPrNumber(number)) return
  const title = text(givenTitle)
  const isFirst = !tab.firstCreatedIssue
  patchTab(tabId, { lastCreatedIssue: { number, title }, ...(isFirst && { firstCreatedIssue: { number, title } }) })
  void updateTab(tabId, {
    lastCreatedIssueNumber: number,
    lastCreatedIssueTitle: title,
    ...(isFirst && { firstCreatedIssueNumber: number, firstCreatedIssueTitle: title }),
    ...(isFirst && tab.role === 'admin' && { followingIssueNumber: number }),
  })
}

/** A tab with a command already has its agent. One without replaces a worker or reviewer that was handed over. */
function addCreatedTab(body: Body): void {
  const [id, command, worktreePath] = [text(body.tabId), text(body.commandKey), text(body.worktreePath)]
  const runId = text(body.runId) || undefined
  if (!id) return
  const record = create(RepositoryWindowTabSchema, {
    id,
    name: text(body.name),
    role: text(body.role) || 'admin',
    type: TabType.WORKTREE,
    worktreePath,
    workingDir: worktreePath,
  })
  if (!findTab(id)) appendTab(normalizeTab(record))
  if (command) {
    patchTab(id, { command, commandPath: `.ivra/commands/${command}.md` })
    if (getConversation(id).messages.length === 0) {
      setMessages(id, [createLearningPlaceholder(id, command)])
      useWarmingUpStore.getState().startWarmingUp(id)
    }
  }
  if (body.focus === true) setActiveView(id)
  // The event lacks the tab's branch and its place in the list, and the task of one that an earlier run was to make.
  const refreshed = refreshTabs()
  const startTask = () => relaunchCommands(useTabs.getState().tabs.filter((tab) => tab.id === id))
  const started = command ? followCreatedTab({ tabId: id, runId }, startTask) : refreshed.then(startTask)
  Promise.all([refreshed, started]).catch(() => {})
}

/** Another agent has asked for this one. */
async function followCreatedTab(run: RunReference, showFailure: () => void): Promise<void> {
  if (!(await adoptStart(run))) return
  endTurn(run.tabId, 'failed')
  markFailedTurn(run.tabId)
  // The tab's record says why.
  await refreshTabs()
  showFailure()
}
