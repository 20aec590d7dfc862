// @vitest-environment happy-dom
// Holds the page's chat model to the records of the real Claude Code, without a window or main process.
import './builders/page-main-process'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { transferableAbortController } from 'node:util'
import { query, type SDKUserMessage } from '@anthropic-ai/claude-agent-sdk'
import type { AgentMessage, ToolDecision } from '@shared/agent-sessions'
import { getConversation, sendSdkMessage, usePermissionPromptStore, useThinkingStore } from '@ui/session/conversation'
import { findTab } from '@ui/session/tabs'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { createAgentTab } from './builders/board'
import { agentEnvironment, findClaudeCode } from './builders/claude-code'
import { chatLines, followTabs } from './builders/conversation'
import { httpError, type ModelScript, stallAfter, startModelServer } from './builders/model-server'
import { mainProcess } from './builders/page-main-process'
import { temporaryFolder } from './builders/temporary-folder'

beforeAll(findClaudeCode, 300_000)
// The SDK needs Node's AbortController, which the simulated browser has replaced.
vi.stubGlobal('AbortController', transferableAbortController().constructor)

const ada = createAgentTab('Ada', 'admin')
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='
const until = (condition: () => unknown) => vi.waitUntil(condition, { timeout: 50_000 })
const turnEnd = () => until(() => !getConversation(ada.id).isTurnRunning)

/** Sends "Begin" to Claude Code and pushes its records to the page. Approvals wait for ever without a `decision`. */
async function startAgent(
  script: (folder: string) => ModelScript,
  decision?: ToolDecision & { behavior: 'deny'; message: string },
) {
  followTabs(ada)
  const cwd = temporaryFolder()
  writeFileSync(join(cwd, 'a.txt'), 'hello')
  writeFileSync(join(cwd, 'a.png'), PIXEL, 'base64')
  const env = agentEnvironment((await startModelServer(script(cwd))).url)
  async function* prompt(): AsyncIterable<SDKUserMessage> {
    yield { type: 'user', message: { role: 'user', content: 'Begin' }, parent_tool_use_id: null }
    await new Promise(() => {})
  }
  sendSdkMessage(ada.id, 'Begin')
  const agent = query({
    prompt: prompt(),
    options: {
      cwd,
      env,
      pathToClaudeCodeExecutable: await findClaudeCode(),
      includePartialMessages: true,
      permissionMode: 'default',
      async canUseTool(toolName, input, { toolUseID, signal }) {
        if (decision) return decision
        mainProcess.push('sdk.onToolApproval', { tabId: ada.id, toolName, toolUseID, input })
        const withdraw = () => mainProcess.push('sdk.onApprovalClear', { tabId: ada.id, toolUseID })
        signal.addEventListener('abort', withdraw)
        return new Promise(() => {})
      },
    },
  })
  const ended = (async () => {
    for await (const message of agent) mainProcess.push('sdk.onMessage', { tabId: ada.id, message })
  })().catch(() => {})
  onTestFinished(async () => {
    agent.close()
    await ended
  })

  function transcript(): AgentMessage[] {
    const folder = join(env.HOME ?? '', '.claude/projects')
    const file = readdirSync(folder, { recursive: true, encoding: 'utf8' }).find((path) =>
      /^[^\\/]+.[^\\/]+\.jsonl$/.test(path),
    )
    const lines = file ? readFileSync(join(folder, file), 'utf8').split('\n').slice(0, -1) : []
    return lines.map((line) => JSON.parse(line)).filter(({ isMeta }) => !isMeta)
  }
  /** Pushes the transcript as a replay for `tabId`, once it holds `lastWords`. */
  async function replay(tabId: string, lastWords: string) {
    await until(() =>
      transcript().some((line) => 'message' in line && JSON.stringify(line.message).includes(lastWords)),
    )
    mainProcess.push('sdk.onMessage', {
      tabId,
      isReplay: true,
      messages: transcript().map((message) => ({ tabId, message })),
    })
  }
  return { agent, replay }
}

it('shows thinking, text and parallel tool calls, and the same again from the transcript', async () => {
  const { replay } = await startAgent(
    (folder) =>
      function* () {
        yield [
          { thinking: 'Let me look.' },
          'Reading first.',
          { tool: 'Read', input: { file_path: join(folder, 'a.txt') } },
          { tool: 'Read', input: { file_path: join(folder, 'a.png') } },
          { tool: 'Write', input: { file_path: join(folder, 'b.txt'), content: 'b' } },
        ]
        return 'All done.'
      },
    { behavior: 'deny', message: 'User denied' },
  )
  await turnEnd()

  const lines = chatLines(ada.id)
  // The picture's result can arrive before the last call does.
  expect(lines).toContain('assistant: <image>')
  expect(lines.filter((line) => !line.includes('<image>'))).toEqual([
    'user: Begin',
    'assistant: <thinking>',
    'assistant: Reading first.',
    'assistant: Read (completed)',
    'assistant: Read (completed)',
    'assistant: Write (error)',
    'assistant: All done.',
  ])
  expect(getConversation(ada.id).messages.flatMap(({ toolCalls }) => toolCalls ?? [])).toMatchObject([
    { result: expect.stringContaining('hello') },
    { imageResult: { mimeType: 'image/png' } },
    { result: 'User denied' },
  ])
  expect(useThinkingStore.getState().tabs.get(ada.id)).toEqual({ content: 'Let me look.', isStreaming: false })

  await replay(ada.id, 'All done.')
  expect(chatLines(ada.id)).toEqual(lines)
  await replay('reloaded', 'All done.')
  expect(chatLines('reloaded').toSorted()).toEqual(lines.toSorted())
})

it("keeps a background sub-agent's messages out of the message that its parent streams, which can be stopped", async () => {
  const { agent, replay } = await startAgent(
    () =>
      async function* ({ prompt }) {
        if (prompt === 'Begin') {
          yield {
            tool: 'Agent',
            input: { description: 'Look', prompt: 'Look around', subagent_type: 'general-purpose' },
          }
          return stallAfter('Meanwhile')
        }
        if (!prompt.includes('Look around')) return stallAfter('')
        await until(() => chatLines(ada.id).includes('assistant: Meanwhile (streaming)'))
        yield { tool: 'Bash', input: { command: 'echo sub' } }
        return 'Nothing found.'
      },
  )
  await until(() => chatLines(ada.id).includes('sub-agent: Nothing found.'))
  expect(chatLines(ada.id).slice(2)).toEqual([
    'sub-agent: Bash (completed)',
    'sub-agent: Nothing found.',
    'assistant: Meanwhile (streaming)',
  ])

  await agent.interrupt()
  await until(() => chatLines(ada.id).includes('ivra: Stopped.'))
  expect(chatLines(ada.id).slice(4, 6)).toEqual(['assistant: Meanwhile (stopped)', 'ivra: Stopped.'])
  await replay('resumed', 'interrupted by user')
  expect(chatLines('resumed').filter((line) => line.startsWith('user'))).toEqual(['user: Begin'])
})

it('withdraws the approval of a turn that is stopped', async () => {
  const { agent } = await startAgent(
    (folder) =>
      function* () {
        return yield { tool: 'Write', input: { file_path: join(folder, 'b.txt'), content: 'b' } }
      },
  )
  await until(() => findTab(ada.id)?.notificationState === 'permission_prompt')
  await agent.interrupt()
  await turnEnd()
  await until(() => usePermissionPromptStore.getState().prompts.size === 0)

  expect(chatLines(ada.id)).toEqual(['user: Begin', 'assistant: Write (stopped)', 'ivra: Stopped.'])
  expect(findTab(ada.id)?.notificationState).toBeUndefined()
})

it.each([
  { failure: httpError('no credit'), line: 'system: Error: Credit balance is too low' },
  {
    failure: {
      status: 400,
      error: { type: 'invalid_request_error', message: 'prompt is too long: 300000 tokens > 200000 maximum' },
    },
    line: "ivra: This conversation has hit Claude's context window. Start a new session to continue; /clear begins one in this tab.",
  },
])('reports a failure of the API once: $line', async ({ failure, line }) => {
  await startAgent(
    () =>
      function* () {
        yield httpError(500)
        return failure
      },
  )
  await turnEnd()
  expect(chatLines(ada.id)).toEqual(['user: Begin', line])
  expect(getConversation(ada.id).sessionState).toMatchObject({ canRetry: true, apiRetry: null })
})
