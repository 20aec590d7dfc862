import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { transcriptPathOf } from '@main/core/environment/claude-paths'
import { findTab } from '@main/projects'
import { parseLaunchParams } from '@shared/launch-params'
import { afterEach, expect, it, vi } from 'vitest'
import { createProject } from '../../../../test/builders/project'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { createInstructionRecords } from './instructions'
import { settleRuns } from './settle-runs'

afterEach(() => void vi.unstubAllEnvs())

const PROMPT = { type: 'user', message: { role: 'user', content: 'Begin' } }
const ANSWER = { type: 'assistant', message: { role: 'assistant', content: [] } }
const INSTRUCTIONS = { type: 'user', message: { role: 'user', content: '[instructions:review]\nReview it' } }

it.each([
  { stored: 'asked', transcript: [PROMPT, ANSWER], state: 'answered' },
  { stored: 'asked', transcript: [PROMPT], state: 'asked' },
  { stored: 'asked', transcript: [PROMPT, ANSWER], isRunning: true, state: 'asked' },
  { stored: 'failed', transcript: [PROMPT, ANSWER], state: 'failed' },
  { stored: 'instructed', transcript: [PROMPT, ANSWER], state: 'forwarded' },
  { stored: 'instructed', transcript: [PROMPT, ANSWER, INSTRUCTIONS], state: 'answered' },
])('a run that was stored as $stored is $state by its transcript', async (row) => {
  vi.stubEnv('CLAUDE_CONFIG_DIR', temporaryFolder())
  const { id: projectId, connection, calls, createTab } = await createProject()
  const { id, worktreePath } = await createTab('Ada', 'worker')
  await calls.updateTabRuntime({ tabId: id, runtime: 'claude' })
  await calls.updateTabSessionId({ tabId: id, sessionId: 's1' })
  const launchParams = JSON.stringify({ commandPath: 'commands/review.md', run: { id: 'r', state: row.stored } })
  await calls.updateTabLaunchParams({ tabId: id, launchParams })
  const path = await transcriptPathOf(worktreePath, 's1')
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, row.transcript.map((record) => `${JSON.stringify(record)}\n`).join(''))

  const instructions = createInstructionRecords(connection)
  await settleRuns({ connection, instructions, isRunning: () => row.isRunning ?? false }, projectId)
  expect(parseLaunchParams(findTab(connection, id)?.launch_params).run).toEqual({ id: 'r', state: row.state })
})
