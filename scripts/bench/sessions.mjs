import { EventEmitter, once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { finished } from 'node:stream/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { query } from '@anthropic-ai/claude-agent-sdk/core'
import { readIvraServer } from '@main/agents/claude/restricted-start'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { createModel } from '../../test/builders/model-server'
import { environmentOf, installClaudeCode } from '../../test/builders/program'
import { at } from '../setup.mjs'
import { withAgent } from './agent.mjs'
import { median } from './median.mjs'
import { measureMemory } from './page-memory.mjs'
import { withProgram } from './program.mjs'

const ROUNDS = 5
const STREAMS = 20
const STREAM_MS = 10_000
const WARM_UP_SESSIONS = 20
const SESSIONS = 100

/** Real Claude Code sessions against a scripted model, in Ivra and under the SDK alone. */
export async function measure(folder) {
  const model = await startModel()
  const gitTrace = join(folder, 'git-trace')
  const place = { home: folder, env: { GIT_TRACE: gitTrace } }
  const prepare = async () => {
    await installClaudeCode(place, model.url)
    return environmentOf(place)
  }
  const countGit = () => readFileSync(gitTrace, 'utf8').split('trace: built-in:').length

  const measureAll = (program) =>
    withAgent(program, folder, async (agent) => {
      const page = await program.openProject(agent.projectId)
      page.setDefaultTimeout(120_000)
      const sdkOptions = await optionsOfWorker(program, agent, folder, environmentOf(place))
      const bench = { ...program, ...agent, page, model, sdkOptions, countGit }
      return [...(await measureLaunch(bench)), ...(await measureGrowth(bench)), ...(await measureStreams(bench))]
    })
  return withProgram(folder, measureAll, prepare).finally(model.stop)
}

/** A worker closes its issue at once and ends its session. "Stream" is answered with the times at which words leave. */
async function startModel() {
  const events = new EventEmitter().setMaxListeners(0)
  async function* clock() {
    const begun = once(events, 'begin')
    events.emit('waiting')
    await begun
    for (let word = 1, end = Date.now() + STREAM_MS; Date.now() < end; word++) {
      yield `t${Date.now()}${word % 40 ? ' ' : '\n\n'}`
      await sleep(20)
    }
    yield 'Over'
  }
  const { answer, requests } = createModel(async function* ({ prompt }) {
    requests.length = 0
    events.emit('request', performance.now())
    if (prompt.endsWith('Stream')) return clock()
    const issue = /^\[route:work] (\d+)/m.exec(prompt)?.[1]
    if (!issue) return 'Hello'
    const items = [{ issue_number: Number(issue), status: 'Done' }]
    const input = { status_field_id: '', status_options: {}, items, end_session: true }
    yield ['There is nothing to do.', { tool: 'mcp__havrindel__set_issue_status', input }]
    return 'Finished'
  })
  const server = createServer(answer).listen(0, '127.0.0.1')
  await once(server, 'listening')
  return {
    url: `http://127.0.0.1:${server.address().port}`,
    events,
    /** Resolves with the arguments of the last of `count` events. */
    after(count, name) {
      return new Promise((resolve) => {
        events.on(name, function listen(value) {
          if (--count > 0) return
          events.off(name, listen)
          resolve(value)
        })
      })
    },
    stop: () => server.close().closeAllConnections(),
  }
}

/** The options with which Ivra starts a worker through the SDK. */
async function optionsOfWorker({ call, start }, { tabId, worktreePath }, home, environment) {
  const { getIvraCommandPrompt, syncIvraDirectory } = IvraDirectoryService.method
  const socket = await start.evaluate(() => WindowBridge.getMcpSocketPath())
  const env = {
    ...environment,
    TAB_ID: tabId,
    HAVRINDEL_SOCKET: socket,
    HAVRINDEL_MCP_SERVER: at('resources/mcp-server.mjs'),
    HAVRINDEL_NODE: process.execPath,
  }
  return async () => {
    await call(syncIvraDirectory, { directoryPath: worktreePath })
    const { prompt } = await call(getIvraCommandPrompt, { directoryPath: worktreePath, commandName: 'work', tabId })
    return {
      pathToClaudeCodeExecutable: join(home, 'bin', 'claude'),
      cwd: worktreePath,
      env,
      permissionMode: 'acceptEdits',
      includePartialMessages: true,
      systemPrompt: { type: 'preset', preset: 'claude_code', append: prompt },
      settingSources: ['user', 'project', 'local'],
      mcpServers: readIvraServer(at('resources')),
    }
  }
}

async function measureLaunch(bench) {
  const { model, sdkOptions, countGit, callTool } = bench
  async function untilRequest(begin) {
    const asked = model.after(1, 'request')
    const [gitBefore, start] = [countGit(), performance.now()]
    const done = begin()
    const figures = { time: (await asked) - start, git: countGit() - gitBefore }
    await done
    return figures
  }

  const ivra = []
  const alone = []
  for (let round = 0; round < ROUNDS; round++) {
    const issue = await createIssue(bench)
    await sleep(1000)
    ivra.push(await untilRequest(() => callTool('add_label', { issue_number: issue, dispatch: true })))
    await untilIdle(bench)
    const options = await sdkOptions()
    await sleep(1000)
    alone.push(await untilRequest(() => finished(Readable.from(query({ prompt: 'Begin', options })).resume())))
  }
  const middle = (rounds, name) => median(rounds.map((figures) => figures[name]))
  return [
    ["Label on the board to the model's first request", ms(middle(ivra, 'time')), ms(2 * middle(alone, 'time'))],
    ['… the SDK alone', ms(middle(alone, 'time'))],
    ['… git processes on the way (SDK alone)', `${middle(ivra, 'git')} (${middle(alone, 'git')})`],
  ]
}

async function measureGrowth(bench) {
  const { page, model, callTool, memoryUsage } = bench
  const devTools = await page.context().newCDPSession(page)
  async function memoryAfter(sessions) {
    const started = model.after(sessions, 'request')
    for (let session = 0; session < sessions; session++) {
      await callTool('add_label', { issue_number: await createIssue(bench), dispatch: true })
    }
    await started
    await untilIdle(bench)
    await devTools.send('HeapProfiler.collectGarbage')
    await memoryUsage()
    await sleep(3000) // Freed pages go back to the system a little later.
    const { rss, heapUsed } = await memoryUsage()
    const { usedSize } = await devTools.send('Runtime.getHeapUsage')
    const [main, mainHeap, pageHeap] = [rss, heapUsed, usedSize].map((bytes) => bytes / 2 ** 20)
    return { main, mainHeap, page: await measureMemory(page), pageHeap }
  }

  // The first sessions load and compile code, which is no growth.
  const before = await memoryAfter(WARM_UP_SESSIONS)
  const after = await memoryAfter(SESSIONS)
  const growth = (name) => `${(after[name] - before[name]).toFixed(1)} MB`
  return [
    [`Growth of the main process in ${SESSIONS} sessions`, `${growth('main')} (heap ${growth('mainHeap')})`, '20 MB'],
    ['… of the page', `${growth('page')} (heap ${growth('pageHeap')})`, '20 MB'],
  ]
}

async function measureStreams({ page, model, sdkOptions, longestBlock }) {
  const options = await sdkOptions()
  const alone = []
  let waiting = model.after(STREAMS, 'waiting')
  const readers = Array.from({ length: STREAMS }, async () => {
    for await (const { event } of query({ prompt: 'Stream', options })) {
      const left = /^t(\d+)/.exec(event?.delta?.text)?.[1]
      if (left) alone.push(Date.now() - left)
    }
  })
  await waiting
  model.events.emit('begin')
  await Promise.all(readers)

  waiting = model.after(STREAMS, 'waiting')
  for (let agent = 0; agent < STREAMS; agent++) {
    await page.getByRole('button', { name: 'New Task' }).first().click()
    await page.getByRole('textbox', { name: 'Task' }).fill('Stream')
    await page.keyboard.press('Enter')
    await page.getByRole('textbox', { name: 'Message' }).waitFor()
  }
  await waiting
  await sleep(2000)
  await longestBlock()
  const shown = page.evaluate(delaysUntilPainted)
  model.events.emit('begin')
  return [
    [`${STREAMS} streams: model to screen (95 %)`, ms(percentile95(await shown)), '150 ms'],
    ['… model to the SDK alone', ms(percentile95(alone))],
    ['… longest block of the main process', ms(await longestBlock()), '50 ms'],
  ]
}

/** Runs in the page: for each word of the visible chat, the time from leaving the model to the end of its first frame. */
function delaysUntilPainted() {
  const chat = [...document.querySelectorAll('[data-testid=chat-messages]')].find((one) => one.offsetParent)
  const delays = []
  let latest = 0
  return new Promise((resolve) => {
    const afterFrame = (text) => {
      const times = [...text.matchAll(/t(\d{13})/g)].map(([, time]) => Number(time)).filter((time) => time > latest)
      delays.push(...times.map((time) => Date.now() - time))
      latest = times.at(-1) ?? latest
      if (/\d\s*Over/.test(text)) resolve(delays)
    }
    new MutationObserver(() => requestAnimationFrame(() => setTimeout(afterFrame, 0, chat.textContent))).observe(chat, {
      childList: true,
      characterData: true,
      subtree: true,
    })
  })
}

async function createIssue({ callTool }) {
  return (await callTool('create_issue', { title: 'Nothing to do', body: '', status: 'To Do' })).answer.number
}

async function untilIdle({ page, projectId }) {
  const countSessions = async (id) => (await WindowBridge.sdk.attach(id)).sessions.length
  while (await page.evaluate(countSessions, projectId)) await sleep(200)
}

const percentile95 = (values) => values.toSorted((one, other) => one - other)[Math.floor(values.length * 0.95)]
const ms = (time) => `${time.toFixed(0)} ms`
