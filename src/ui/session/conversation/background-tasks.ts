// The sub-agents and commands that an agent has started and does not wait for. They outlive its turn, and when one has
// finished, the agent goes on by itself.
import { findTab, isPersistentTab } from '../tabs'
import { createIvraMessage } from './chat-message'
import type { SdkMessage } from './claude/sdk-message'
import {
  appendMessage,
  type BackgroundTask,
  getConversation,
  patchSessionState,
  useConversation,
} from './conversations-store'
import { markCutOff } from './turns'

const NO_TASKS: readonly BackgroundTask[] = []
const KINDS: Record<string, BackgroundTask['kind']> = { local_agent: 'sub-agent', local_bash: 'command' }

export const backgroundTasksOf = (tabId: string) => getConversation(tabId).sessionState.backgroundTasks ?? NO_TASKS

export function useBackgroundTasks(tabId: string): readonly BackgroundTask[] {
  return useConversation(tabId, ({ sessionState }) => sessionState.backgroundTasks ?? NO_TASKS)
}

/** Says what still runs when the agent's own turn has ended; empty otherwise. */
export function useBackgroundStatus(tabId: string): string {
  return useConversation(tabId, ({ isTurnRunning, sessionState }) =>
    isTurnRunning ? '' : describeTasks(sessionState.backgroundTasks),
  )
}

/** Each record lists all of them. */
export function setBackgroundTasks(tabId: string, tasks: SdkMessage['tasks'] = []): void {
  const backgroundTasks = tasks
    .filter(({ ambient }) => !ambient)
    .map(({ task_id = '', task_type = '', description = '' }) => {
      return { id: task_id, kind: KINDS[task_type] ?? 'task', description }
    })
  patchSessionState(tabId, { backgroundTasks })
}

export function stopBackgroundTask(tabId: string, taskId: string): void {
  WindowBridge.sdk.stopTask(tabId, taskId, findTab(tabId)?.runId)
}

/** The agent learns of a task's end by itself. The user is told only when the task did not get to its end. */
export function noteEndedTask(tabId: string, { task_id, task_type, status, reason, summary }: SdkMessage): void {
  if (status !== 'stopped') return
  if (reason !== 'unfinished_at_resume') {
    const known = backgroundTasksOf(tabId).filter(({ id }) => id === task_id)
    sayStopped(tabId, known)
    return
  }
  appendMessage(tabId, createIvraMessage(`${summary}.`, 'warn'))
  const tab = findTab(tabId)
  // A worker or reviewer goes on by itself.
  if (task_type === 'local_agent' && tab && !isPersistentTab(tab)) markCutOff(tabId)
}

/** The session has ended, and with it what it had in the background. */
export function endBackgroundTasks(tabId: string): void {
  sayStopped(tabId, backgroundTasksOf(tabId))
  patchSessionState(tabId, { backgroundTasks: undefined })
}

function sayStopped(tabId: string, tasks: readonly BackgroundTask[]): void {
  if (tasks.length === 0) return
  const text = `Stopped in the background: ${namesOf(tasks) || 'a command'}.`
  appendMessage(tabId, createIvraMessage(text, 'info'))
}

/** Such as "2 sub-agents and 1 command running: Find the cause, Read the log, Run the tests". */
export function describeTasks(tasks: readonly BackgroundTask[] = []): string {
  const counts = [...new Set(tasks.map(({ kind }) => kind))].map((kind) => {
    const count = tasks.filter((task) => task.kind === kind).length
    return `${count} ${kind}${count > 1 ? 's' : ''}`
  })
  if (tasks.length === 0) return ''
  const names = namesOf(tasks)
  return `${counts.join(' and ')} running${names && `: ${names}`}`
}

const namesOf = (tasks: readonly BackgroundTask[]) => tasks.map(({ description }) => description).join(', ')
