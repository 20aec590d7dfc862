import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { getDefaultSessionsRoot } from '@main/core/environment/codex-paths'
import { CodexCostIngestionService } from '@main/usage'
import type { CodexEvent } from '@shared/agent-sessions'
import { serializeModelPreference } from '@shared/models'
import { RESUME_PROMPT } from '@shared/unattended-prompts'
import { build } from 'vite'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { startAgentsWith } from './builders/agent-sessions'
import { type CodexStep, findCodex, installCodex, startResponsesServer } from './builders/codex'
import { processesWith } from './builders/processes'
import { createPlace, environmentOf } from './builders/program'
import { temporaryFolder } from './builders/temporary-folder'

vi.mock('@shared/codex-flag', () => ({ CODEX_ENABLED: true }))

beforeAll(async () => void (await findCodex()), 600_000)

const stall = () => new Promise<never>(() => {})
const patiently = { timeout: 50_000 }

it('takes an issue to a pull request, rests after a stop, goes on after a restart, and counts its tokens', async () => {
  const ivra = (tool: string, input: object): CodexStep => ({
    tool,
    input,
    namespace: `mcp__havrindel_tab_${tabId.replaceAll('-', '').slice(-12)}`,
  })
  const model = await startResponsesServer(async function* (prompt) {
    if (prompt === 'Wait') return await stall()
    if (prompt === RESUME_PROMPT) return 'Going on'
    yield ivra('quick_create_issue', { title: 'Greeting', body: '', status: 'To Do' })
    yield ivra('compose_artifact', { title: 'Plan', content: 'Say hello' })
    const commit = 'git add hello.txt && EDITOR=false git commit --edit -m Hello'
    const cmd = `git checkout -b ISSUE-1-greeting && echo Hello > hello.txt && ${commit}`
    yield { tool: 'exec_command', input: { cmd } }
    const pr = { pr_title: 'ISSUE-1 - Greeting', pr_head: 'ISSUE-1-greeting', pr_body: 'Closes #1' }
    yield ivra('submit_work', { issue_number: 1, ...pr, handoff_body: 'Ready', status: 'In Review' })
    return 'Submitted'
  })
  const session = await startAgentsWith((place) => installCodex(place, model.url))
  const { project, place, tabId, command, told } = session
  await project.credentials.setCredential({ provider: 'codex-api-key', credential: { token: 'stored-key' } })
  const start = { runtime: 'codex', preferredModel: serializeModelPreference('openai', 'gpt-5.5') } as const
  const events = (isReplay?: true) =>
    told<{ event: CodexEvent; isReplay?: true }>('sdk.onCodexEvent').flatMap((push) =>
      push.isReplay === isReplay ? push.event : [],
    )
  const turnEnds = () => events().filter(({ type }) => type === 'turn-completed' || type === 'turn-failed')
  const column = (sql: string) => project.connection.prepare(sql).raw().all().flat()

  await session.spawn({ ...start, initialMessage: 'Work' })
  await expect
    .poll(() => [...turnEnds(), ...told('sdk.onError')], patiently)
    .toMatchObject([{ type: 'turn-completed' }])
  expect(column('SELECT head_branch FROM local_pull_requests')).toEqual(['ISSUE-1-greeting'])
  expect(project.repository.git('show', 'ISSUE-1-greeting:hello.txt')).toContain('Hello')
  expect(JSON.stringify(model.requests[0])).toMatch(/<system>.*Codex Runtime Guidance.*<\/system>\\n\\nWork/)
  expect(model.requests[0]?.authorization).toBe('Bearer stored-key')

  const asked = model.requests.length
  command('sdk.send', 'Wait')
  await expect.poll(() => model.requests.length, patiently).toBe(asked + 1)
  command('sdk.interrupt')
  await expect.poll(() => processesWith(join(place.home, 'bin', 'codex')), patiently).toEqual([])
  expect(told('sdk.onError')).toMatchObject([{ tabId, error: { message: 'interrupted' }, interrupted: true }])

  const [threadId] = column(`SELECT session_id FROM repository_window_tab WHERE id = '${tabId}'`) as unknown as [string]
  const resume = () => session.spawn({ ...start, resumeSessionId: threadId })
  const rests = () => session.records().filter(({ type }) => type === 'awaiting_user').length
  await resume()
  await expect.poll(rests).toBe(1)
  expect(told('sdk.onArtifactReplay')).toMatchObject([{ artifacts: [{ input: { title: 'Plan' } }] }])

  command('sdk.send', 'Wait')
  await expect.poll(() => model.requests.length, patiently).toBe(asked + 2)
  // The stop is meant for the running turn, and the agent goes on with the message that waited for its end.
  command('sdk.send', 'Wait')
  command('sdk.interrupt')
  await expect.poll(() => model.requests.length, patiently).toBe(asked + 3)
  await session.agents.tabProcesses.endOfProject(project.id)
  await resume()
  await expect.poll(turnEnds, patiently).toHaveLength(2)
  expect(events(true).slice(0, 5)).toMatchObject([
    { type: 'thread-started', threadId },
    { type: 'user-input', text: 'Work' },
    { type: 'turn-started' },
    { item: { type: 'agent_message', text: 'Submitted' } },
    { type: 'turn-completed' },
  ])
  expect(JSON.stringify(model.requests.at(-1)?.input).match(/<system>/g)).toHaveLength(1)
  // That turn had ended, so this resume begins no other.
  await resume()
  await expect.poll(rests).toBe(2)
  expect(told('sdk.onComplete')).toEqual([])

  await new CodexCostIngestionService(project.connection, () => {}, getDefaultSessionsRoot()).reingest(threadId)
  const ours = project.connection.queryOne(
    'SELECT input_tokens, cached_input_tokens, output_tokens, reasoning_output_tokens FROM codex_session',
  )
  expect(turnEnds().at(-1)).toMatchObject({ usage: ours ?? {} })
  expect(column('SELECT model, repository_window_id FROM codex_session')).toEqual(['gpt-5.5', project.id])
}, 120_000)

it('does not outlive a killed main process', async () => {
  // biome-ignore lint/correctness/useYield: the model never answers
  const model = await startResponsesServer(async function* () {
    return await stall()
  })
  const place = createPlace()
  await installCodex(place, model.url)
  // The built program has Codex switched off, so a process with nothing but the session stands in for it.
  const outDir = temporaryFolder()
  const root = join(import.meta.dirname, '..')
  await build({
    configFile: false,
    logLevel: 'error',
    resolve: { alias: { '@shared': join(root, 'src/shared'), '@main': join(root, 'src/main') } },
    ssr: { noExternal: true },
    build: {
      ssr: join(root, 'src/main/agents/codex/codex-session.ts'),
      outDir,
      rolldownOptions: { output: { entryFileNames: 'session.mjs' } },
    },
  })
  const script = `const { CodexSession } = await import('./session.mjs')
    const args = ['exec', '--experimental-json', '--skip-git-repo-check', '--model', 'gpt-5.5']
    const ignore = () => {}
    new CodexSession({ command: process.argv[1], args, env: process.env, events: { broadcastSdkEvent: ignore }, storeSessionId: ignore }).send('Wait')`
  const codex = join(place.home, 'bin', 'codex')
  const env = { ...environmentOf(place), CODEX_API_KEY: 'test' }
  const main = spawn(process.execPath, ['--input-type=module', '-e', script, codex], { cwd: outDir, env })
  onTestFinished(() => void main.kill('SIGKILL'))

  await expect.poll(() => model.requests, patiently).toHaveLength(1)
  expect(processesWith(`${codex} exec`)).not.toEqual([])
  main.kill('SIGKILL')
  await expect.poll(() => processesWith(`${codex} exec`)).toEqual([])
})
