import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { SettingsService } from '@shared/schema/havrindel/v1/settings_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import Database from 'better-sqlite3'
import { withProgram } from './program.mjs'

const ROUNDS = 3
const TRANSCRIPT_BYTES = 50 * 2 ** 20
const SESSIONS = 5000
const REQUESTS_PER_SESSION = 50
const DAY_MS = 86_400_000

/** Ingesting a long transcript, and the usage view of a busy month. Other programs only add to the times. */
export function measure(home) {
  return withProgram(home, async (program) => {
    const projects = RepositoryWindowService.method
    const directoryPath = join(home, 'repository')
    execFileSync('git', ['init', '--quiet', '--initial-branch=main', directoryPath])
    const identity = ['-c', 'user.name=Bench', '-c', 'user.email=bench@example.com']
    execFileSync('git', [...identity, 'commit', '--quiet', '--allow-empty', '-m', 'Begin'], { cwd: directoryPath })
    const { repository } = await program.call(projects.createRepository, { directoryPath, vcsUsername: 'bench' })
    const ivraDirectory = IvraDirectoryService.method
    await program.call(ivraDirectory.syncIvraDirectory, { directoryPath })
    await program.call(ivraDirectory.commitSetupChanges, { directoryPath })

    const database = new Database(join(home, 'data', 'havrindel.db'))
    try {
      const context = { ...program, home, database, projects, projectId: repository.id }
      return [...(await measureIngest(context)), ...(await measureView(context))]
    } finally {
      database.close()
    }
  })
}

async function measureIngest({ home, database, start, call, longestBlock, projects, projectId }) {
  const folder = join(home, '.claude', 'projects', 'worktree')
  mkdirSync(folder, { recursive: true })
  const transcript = longTranscript()
  const untilIngested = async (trigger) => {
    await start.evaluate(() => {
      globalThis.ingested = new Promise((resolve) =>
        WindowBridge.onIvraEvent(({ type }) => type === 'ivra.v1.sessionIngested' && resolve()),
      )
    })
    await longestBlock()
    const begin = performance.now()
    await Promise.all([trigger(), start.evaluate(() => globalThis.ingested)])
    return { time: performance.now() - begin, block: await longestBlock() }
  }

  const rounds = []
  for (let round = 0; round < ROUNDS; round++) {
    const path = join(folder, `long-${round}.jsonl`)
    writeFileSync(path, transcript)
    const addSession = database.prepare("INSERT INTO claude_session (session_id, cwd) VALUES (?, '/')")
    for (const id of [`long-${round}`, `bare-${round}`]) addSession.run(id)
    const bare = timeBareIngest(database, path, `bare-${round}`)
    const ingest = await untilIngested(() => start.evaluate((id) => WindowBridge.reingestSession(id), `long-${round}`))
    rounds.push({ bare, ...ingest })
  }
  const best = (name) => Math.min(...rounds.map((figures) => figures[name]))

  // Clearing a tab's session ingests it at once, which after a first poll finds nothing new.
  const { tabs } = await call(projects.listTabs, { repositoryWindowId: projectId })
  await call(projects.updateTabSessionId, { tabId: tabs[0].id, sessionId: 'long-0' })
  await untilIngested(() => start.evaluate(() => WindowBridge.setSessionTail('long-0', true)))
  const unchanged = await untilIngested(() => call(projects.clearDispatchAndSession, { tabId: tabs[0].id }))
  return [
    ['Ingesting 50 MB, beside parsing and bare inserts', `${(best('time') / best('bare')).toFixed(2)} ×`, '2 ×'],
    ['… longest block of the main process', `${best('block').toFixed(0)} ms`, '50 ms'],
    ['… a poll of the unchanged transcript', `${unchanged.time.toFixed(0)} ms`, 'next to nothing'],
  ]
}

function longTranscript() {
  const lines = []
  for (let n = 0, bytes = 0; bytes < TRANSCRIPT_BYTES; n++) {
    const timestamp = new Date(n * 1000).toISOString()
    const usage = { input_tokens: 3, output_tokens: 200, cache_creation_input_tokens: 900, cache_read_input_tokens: n }
    const response = (block) => ({ id: `msg_${n}`, model: 'claude-opus-5', content: [block], usage })
    for (const [type, message] of [
      ['user', { content: [{ type: 'tool_result', content: 'a line of a "source" file\n'.repeat(120) }] }],
      ['assistant', response({ type: 'thinking', thinking: 'Let me think. '.repeat(40) })],
      ['assistant', response({ type: 'tool_use', name: 'Read', input: { file_path: `/src/${n}.ts` } })],
    ]) {
      lines.push(JSON.stringify({ type, timestamp, cwd: '/worktree', message }))
      bytes += lines.at(-1).length
    }
  }
  return lines.join('\n')
}

function timeBareIngest(database, path, sessionId) {
  const begin = performance.now()
  const lines = readFileSync(path, 'utf8')
    .split('\n')
    .map((line) => JSON.parse(line))
  const addRequest = database.prepare('INSERT INTO claude_request (session_id, "index", message_id) VALUES (?, ?, ?)')
  const addLine = database.prepare('INSERT INTO claude_request_line (claude_request_id, line_index) VALUES (?, ?)')
  database.transaction(() => {
    for (let index = 1; index < lines.length; index += 3) {
      const { lastInsertRowid } = addRequest.run(sessionId, index, lines[index].message.id)
      for (const position of [0, 1]) addLine.run(lastInsertRowid, position)
    }
  })()
  return performance.now() - begin
}

async function measureView({ database, call, openProject, longestBlock, projectId }) {
  seedSessions(database, projectId)
  const settings = SettingsService.method
  await call(settings.updateSettings, { usageDatePreset: '30d' })

  const rounds = []
  for (let round = 0; round < ROUNDS; round++) {
    const page = await openProject(projectId)
    await longestBlock()
    const time = await page.evaluate(async () => {
      const begin = performance.now()
      document.querySelector('[data-nav-key=usage]').click()
      while (!document.querySelector('table[aria-label="Usage by issue"]')) await new Promise(requestAnimationFrame)
      await new Promise((resolve) => setTimeout(resolve)) // Runs after the frame is painted.
      return performance.now() - begin
    })
    rounds.push({ time, block: await longestBlock() })
    await Promise.all([
      page.waitForEvent('close'),
      page.evaluate(() => WindowBridge.confirmCloseWindow()).catch(() => {}),
    ])
  }
  const best = (name) => `${Math.min(...rounds.map((figures) => figures[name])).toFixed(0)} ms`
  return [
    [
      `Usage view of ${SESSIONS} sessions, ${SESSIONS * REQUESTS_PER_SESSION} requests: click to paint`,
      best('time'),
      '500 ms',
    ],
    ['… longest block of the main process', best('block')],
  ]
}

/** All within the last 29 days, two sessions for each issue, on two models. */
function seedSessions(database, projectId) {
  const addIssue = database.prepare(
    "INSERT OR IGNORE INTO ivra_issue (id, issue_key, title, uri, parent_issue_id) VALUES (:uri, :key, 'An issue', :uri, :uri)",
  )
  const addSession = database.prepare(
    `INSERT INTO claude_session (session_id, parent_session_id, cwd, repository_window_id, first_request_start_at,
       last_request_end_at) VALUES (:id, :id, '/', :projectId, :time, strftime('%FT%TZ', :time, '+20 minutes'))`,
  )
  const addLink = database.prepare(
    'INSERT INTO ivra_issue_claude_session (ivra_issue_id, session_id, repository_window_id, command) VALUES (?, ?, ?, ?)',
  )
  const addRequest = database.prepare(
    `INSERT INTO claude_request (session_id, "index", message_id, timestamp, model, input_tokens, output_tokens,
       cache_write_tokens, cache_read_tokens) VALUES (?, ?, ?, ?, ?, 10, 500, 2000, 60000)`,
  )
  database.transaction(() => {
    for (let n = 0; n < SESSIONS; n++) {
      const [id, uri] = [crypto.randomUUID(), `ivra://${projectId}/local/${n >> 1}`]
      const time = new Date(Date.now() - (n / SESSIONS) * 28 * DAY_MS).toISOString()
      addIssue.run({ uri, key: `#${n >> 1}` })
      addSession.run({ id, projectId, time })
      addLink.run(uri, id, projectId, n % 2 ? 'review' : 'work')
      for (let index = 1; index <= REQUESTS_PER_SESSION; index++) {
        addRequest.run(id, index, `msg_${index}`, time, index % 5 ? 'claude-opus-5' : 'claude-haiku-5-5')
      }
    }
  })()
}
