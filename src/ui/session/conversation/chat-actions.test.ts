// @vitest-environment happy-dom
import type { ChatAttachment } from '@shared/chat-attachments'
import { parseStatusUpdate } from '@shared/tab-status'
import { beforeEach, expect, it, vi } from 'vitest'
import { createAgentTab } from '../../../../test/builders/board'
import { chatLines, followTabs, sentTo } from '../../../../test/builders/conversation'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { dropTab, findTab, patchTab } from '../tabs'
import {
  answerSdkQuestion,
  approveSdkTool,
  continueSdkSession,
  rejectSdkQuestion,
  retrySdkSession,
  sendSdkMessage,
  togglePlanMode,
} from './chat-actions'
import { getConversation } from './conversations-store'
import { askLocalQuestion } from './prompts'
import { usePermissionPromptStore } from './stores/permission-prompt-store'
import { useStructuredChoiceStore } from './stores/structured-choice-store'

const tabId = 'Ada'
const question = { question: 'Which?', options: [{ label: 'A' }, { label: 'B' }] }
const choice = () => useStructuredChoiceStore.getState().choices.get(tabId)
const mark = () => findTab(tabId)?.notificationState
const text = (text: string) => ({ type: 'text', text })

beforeEach(() => followTabs(createAgentTab(tabId, 'worker')))

it('sends messages in the order typed, with their mentioned files and attachments', async () => {
  const image: ChatAttachment = { type: 'image', mimeType: 'image/png', base64Data: 'AA', name: 'a', previewUrl: '' }
  const imageBlock = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'AA' } }
  mainProcess.answer('readFile', async (path) => {
    await new Promise((resolve) => setTimeout(resolve))
    if (path === '/wt/src/a.ts') return 'code'
    if (path === '/wt/logo.png') return '\uFFFDPNG\r\n\x1a\n\0\0'
    throw new Error(path === '/wt/big' ? 'File exceeds the size limit' : 'Not found')
  })
  patchTab(tabId, { spawnRuntime: 'opencode' })
  const first = '@src/a.ts and @src/a.ts\n@big @gone me@example.com'
  sendSdkMessage(tabId, first, [image], '/wt')
  sendSdkMessage(tabId, 'Look', [image], '/wt')
  sendSdkMessage(tabId, 'Plain', undefined, '/wt')
  sendSdkMessage(tabId, 'The @logo.png', undefined, '/wt')
  retrySdkSession(tabId)
  continueSdkSession(tabId)

  expect(chatLines(tabId)).toEqual([`user: ${first}`, 'user: Look', 'user: Plain', 'user: The @logo.png'])
  expect(new Set(getConversation(tabId).messages.map(({ id }) => id)).size).toBe(4)
  await vi.waitUntil(() => sentTo('sdk.send').length === 6)
  expect(sentTo('sdk.send').map(([, content]) => content)).toEqual([
    [
      text('```src/a.ts\ncode\n```'),
      text('[Error reading @big: file exceeds 500KB size limit]'),
      text('[Error reading @gone: Not found]'),
      text(first),
      imageBlock,
    ],
    [imageBlock, text('Look')],
    'Plain',
    'The @logo.png',
    'The @logo.png',
    'Continue from where you left off.',
  ])
})

it('leaves mentioned files to Claude Code, which reads them itself', async () => {
  patchTab(tabId, { spawnRuntime: 'claude' })
  sendSdkMessage(tabId, 'See @src/a.ts', undefined, '/wt')
  await vi.waitUntil(() => sentTo('sdk.send').length === 1)
  expect(sentTo('sdk.send')[0]?.[1]).toBe('See @src/a.ts')
})

it('decides each approval once, wherever it is answered, and then hands the mark to a waiting question', () => {
  mainProcess.push('sdk.onQuestion', { tabId, id: 'q1', questions: [question] })
  for (const toolUseID of ['1', '2', '2', '3']) {
    mainProcess.push('sdk.onToolApproval', { tabId, toolName: 'Bash', toolUseID, input: { command: toolUseID } })
  }
  const { approvePrompt, denyPrompt } = usePermissionPromptStore.getState()
  denyPrompt(tabId, '1')
  approvePrompt(tabId, '1')
  approvePrompt(tabId, '3', { alwaysAllow: true })
  expect(mark()).toBe('permission_prompt')
  approveSdkTool(tabId, '2', { behavior: 'deny', message: 'No' })
  approveSdkTool(tabId, '2', { behavior: 'deny', message: 'No' })

  expect(sentTo('sdk.approve')).toEqual([
    [tabId, '1', { behavior: 'deny', message: 'User denied', toolName: 'Bash' }],
    [tabId, '3', { behavior: 'allow', updatedInput: { command: '3' }, alwaysAllow: true, toolName: 'Bash' }],
    [tabId, '2', { behavior: 'deny', message: 'No', toolName: 'Bash' }],
  ])
  expect(mark()).toBe('structured_choice')
})

it('keeps a question open after "Other…" until the typed answer is sent', () => {
  mainProcess.push('sdk.onQuestion', { tabId, id: 'q1', questions: [question] })
  useStructuredChoiceStore.getState().selectOther(tabId)
  expect(choice()?.request).toMatchObject({ questions: [question], preSelectOther: true })
  expect([mark(), choice()?.answeredLabel]).toEqual(['structured_choice', undefined])

  answerSdkQuestion(tabId, { 'Which?': 'Neither' })
  answerSdkQuestion(tabId, { 'Which?': 'A' })
  expect(sentTo('sdk.answer')).toEqual([[tabId, 'q1', { 'Which?': 'Neither' }]])
  expect(choice()?.request).toBeUndefined()
  expect(parseStatusUpdate(findTab(tabId)?.lastStatusUpdate)?.message).toBe('Answered')
})

it.each([
  { how: 'answered in the chat', act: () => answerSdkQuestion(tabId, { 'Which?': 'A' }), answers: { 'Which?': 'A' } },
  {
    how: 'answered in the sidebar',
    act: () => useStructuredChoiceStore.getState().answerChoice(tabId, 'Which?', 'B'),
    answers: { 'Which?': 'B' },
  },
  { how: 'rejected', act: () => rejectSdkQuestion(tabId, 'No'), answers: {} },
  { how: 'removed with its tab', act: () => dropTab(tabId), answers: {} },
])("settles the window's own question when it is $how, without telling the agent", async ({ act, answers }) => {
  const asked = askLocalQuestion(tabId, question)
  expect(mark()).toBe('structured_choice')
  act()
  expect(await asked).toEqual(answers)
  expect([mark(), choice()?.request, mainProcess.sent]).toEqual([undefined, undefined, []])
})

it('switches plan mode only when the agent does', async () => {
  mainProcess.answer('sdk.setPermissionMode', (_, mode) =>
    mode === 'plan' ? undefined : Promise.reject(new Error('No')),
  )
  await togglePlanMode(tabId)
  await expect(togglePlanMode(tabId)).rejects.toThrow('No')
  expect(getConversation(tabId).sessionState.planMode).toBe(true)

  const modes: string[] = []
  mainProcess.answer('sdk.setPermissionMode', (_, mode) => void modes.push(mode))
  await togglePlanMode(tabId)
  expect([modes, getConversation(tabId).sessionState.planMode]).toEqual([['acceptEdits'], false])
})
