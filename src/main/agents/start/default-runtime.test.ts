import { renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { readSettings } from '@main/core/settings/settings-service'
import { findTab } from '@main/projects'
import type { SdkSpawnRequest } from '@shared/agent-sessions'
import { serializeModelPreference } from '@shared/models'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { expect, it } from 'vitest'
import { startAgentsWith } from '../../../../test/builders/agent-sessions'
import { installAgentAndIdentity } from '../../../../test/builders/program'

interface Case {
  start: string
  request?: Partial<SdkSpawnRequest>
  sql?: string
  hasUsedClaude?: boolean
  lacksOpenCode?: boolean
  runtime: string
  outcome: string | RegExp
}

const preferredModel = serializeModelPreference('anthropic', 'claude-opus-5')
const workerModel = `UPDATE settings SET worker_model = '${preferredModel}'`
const reviewModel = `UPDATE settings SET preferred_model = '${preferredModel}', human_review_model = '${serializeModelPreference('openai', 'gpt-5.5')}'`
const review = { runtime: undefined, role: 'admin', commandPath: 'commands/human-review.md' }
const sandbox = `UPDATE repositories SET runtime_target = ${RuntimeTarget.DOCKER_SANDBOX}`
const outcome = 'Claude Code was not found on your PATH. Install it, then restart Ivra.'

it.each<Case>([
  // The stand-in for OpenCode ends at once.
  { start: 'without a choice', runtime: 'opencode', outcome: /^Server exited/ },
  { start: 'with a picked Claude model', request: { preferredModel }, runtime: 'claude', outcome },
  { start: 'with a Claude model for its role', sql: workerModel, runtime: 'claude', outcome },
  {
    start: 'with an OpenCode model for its command',
    sql: reviewModel,
    request: review,
    runtime: 'opencode',
    outcome: /^Server exited/,
  },
  { start: 'that resumes a conversation', request: { resumeSessionId: 'c1' }, runtime: 'claude', outcome },
  { start: 'in a sandbox', sql: sandbox, runtime: 'claude', outcome: 'Refused by the sandbox' },
  { start: 'after uses of Claude Code', hasUsedClaude: true, runtime: 'claude', outcome: /choose one of its models/ },
  {
    start: 'without OpenCode',
    lacksOpenCode: true,
    runtime: 'claude',
    outcome: /^Claude Code .* neither was OpenCode/,
  },
])('runs an agent $start on $runtime when Claude Code is missing', async (given) => {
  const session = await startAgentsWith(async (place) => {
    installAgentAndIdentity(place)
    const [claude, openCode] = ['claude', 'opencode'].map((name) => join(place.home, 'bin', name)) as [string, string]
    if (given.lacksOpenCode) rmSync(claude)
    else renameSync(claude, openCode)
  }, given.hasUsedClaude)
  const { connection } = session.project
  readSettings(connection) // Creates their row.
  if (given.sql) connection.run(given.sql)

  const spawned = session.spawn({ runtime: 'claude', ...given.request })
  expect(
    await spawned.then(
      () => 'Refused by the sandbox',
      ({ message }) => message,
    ),
  ).toMatch(given.outcome)
  expect(findTab(connection, session.tabId)?.runtime).toBe(given.runtime)
})
