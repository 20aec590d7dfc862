// @vitest-environment happy-dom
import type { TerminalAgentStatus } from '@shared/agent-sessions'
import { beforeEach, expect, it, onTestFinished } from 'vitest'
import { createAgentTab } from '../../../../test/builders/board'
import { chatLines, followTabs } from '../../../../test/builders/conversation'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { findTab } from '../tabs'
import { followTerminals } from '../terminals'
import { backgroundTasksOf, describeTasks } from './background-tasks'
import type { SdkMessage } from './claude/sdk-message'
import { resetSessionState } from './session-end'
import { usePermissionPromptStore } from './stores/permission-prompt-store'

const push = (tabId: string, ...messages: SdkMessage[]) =>
  mainProcess.push('sdk.onMessage', { tabId, messages: messages.map((message) => ({ tabId, message })) })
const task = (task_id: string, task_type: string) => ({ task_id, task_type, description: `Do ${task_id}` })
const agents = [task('a', 'local_agent'), task('b', 'local_agent')]
const running = (...tasks: object[]): SdkMessage => ({ type: 'system', subtype: 'background_tasks_changed', tasks })
const ended = (task_id: string, status: string): SdkMessage => {
  return { type: 'system', subtype: 'task_notification', task_id, status }
}
const stoppedTurn = { type: 'result', subtype: 'error_during_execution', terminal_reason: 'aborted_tools' }

beforeEach(() =>
  followTabs(createAgentTab('Ada', 'worker', { session: { sdk: true } }), createAgentTab('Plan', 'admin')),
)

it.each([
  { tasks: agents, text: '2 sub-agents running: Do a, Do b' },
  {
    tasks: [...agents, task('c', 'local_bash'), { ...task('d', 'monitor'), ambient: true }],
    text: '2 sub-agents and 1 command running: Do a, Do b, Do c',
  },
  { tasks: [], text: '' },
])('describes what runs as "$text"', ({ tasks, text }) => {
  push('Ada', running(...tasks))
  expect(describeTasks(backgroundTasksOf('Ada'))).toBe(text)
})

it('keeps what runs, and its approvals, when the turn is stopped, and names each task that is stopped', () => {
  push('Ada', running(...agents, task('c', 'local_bash')))
  mainProcess.push('sdk.onToolApproval', { tabId: 'Ada', toolName: 'Bash', toolUseID: '1', input: {} })
  push('Ada', stoppedTurn)
  expect(backgroundTasksOf('Ada')).toHaveLength(3)
  expect(findTab('Ada')?.notificationState).toBe('permission_prompt')

  push('Ada', ended('a', 'stopped'), running(agents[1] as object), ended('b', 'completed'), running())
  mainProcess.push('sdk.onApprovalClear', { tabId: 'Ada', toolUseID: '1' })
  expect([usePermissionPromptStore.getState().prompts.size, findTab('Ada')?.notificationState]).toEqual([0, undefined])

  push('Ada', running(...agents))
  resetSessionState('Ada')
  expect(backgroundTasksOf('Ada')).toEqual([])
  expect(chatLines('Ada')).toEqual([
    'ivra: Stopped.',
    'ivra: Stopped in the background: Do a.',
    'ivra: Stopped in the background: Do a, Do b.',
  ])
})

it('tells that an agent in a terminal has left a command running', () => {
  onTestFinished(followTerminals())
  const statusAfter = (status: TerminalAgentStatus) => {
    mainProcess.push('terminal.onStatus', 'Ada', status)
    return describeTasks(backgroundTasksOf('Ada'))
  }
  expect([statusAfter('shell'), statusAfter('idle')]).toEqual(['1 command running', ''])
})

it('says what a restart has ended, and marks a chat, whose agent does not go on by itself', () => {
  for (const tabId of ['Ada', 'Plan']) {
    const reason = 'unfinished_at_resume'
    const summary = `Background agent "Do a" didn't finish`
    push(tabId, { ...ended('a', 'stopped'), task_type: 'local_agent', reason, summary })
    expect(chatLines(tabId)).toEqual([`ivra: ${summary}.`])
  }
  expect(['Ada', 'Plan'].map((tabId) => findTab(tabId)?.notificationState)).toEqual([undefined, 'turn_failed'])
})
