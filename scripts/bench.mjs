// Measures what a user feels, each beside the least that the browser itself needs for it:
//   npm run bench -- [rounds]
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { at, setUp } from './setup.mjs'

await setUp('packages', 'schema', 'programs', 'main', 'pages')
const { chromium } = await import('playwright-core')
const { WebSocketServer } = await import('ws')
const { findBrowser } = await import('../dist/main/find-browser.mjs')
const { measureAgentCalls } = await import('./bench/agent-calls.mjs')

const rounds = Number(process.argv[2] ?? 7)
const folder = mkdtempSync(join(tmpdir(), 'ivra-bench-'))
const headless = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY

/** Runs in the main process before anything else, and answers with the longest time that its thread was busy. */
const probe = `
  let last = performance.now(), longest = 0
  setInterval(() => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
  }, 1).unref()
  process.once('message', () => process.send(longest))
  process.channel.unref()`

const results = { program: [], window: [], block: [], call: [], echo: [] }
let agentCalls
// The first round fills the browser's profile and the disk cache, and does not count.
for (let round = 0; round <= rounds; round++) {
  const window = await openEmptyWindow()
  const program = await startProgram(round === rounds)
  if (round === 0) continue
  results.window.push(window)
  for (const [name, value] of Object.entries(program)) results[name].push(value)
}
rmSync(folder, { recursive: true, force: true })

const tail = ({ median: middle, percentile99 }) => `${middle.toFixed(2)} ms, 99 % within ${percentile99.toFixed(2)} ms`
const show = (values) => `${median(values).toFixed(median(values) < 10 ? 2 : 0)} ms`
console.log(`Medians of ${rounds} rounds${headless ? ', without a display' : ''}:
  Start to painted boot steps   ${show(results.program)}   (the browser alone opens an empty window in ${show(results.window)})
  Longest block while starting  ${show(results.block)}
  Structured call from a page   ${show(results.call)}   (a bare WebSocket echo in the same page: ${show(results.echo)})
  An agent's call of get_issue   ${tail(agentCalls.call)}   (a bare echo at a local socket: ${tail(agentCalls.echo)})`)

async function openEmptyWindow() {
  const profile = join(folder, 'empty')
  const start = Date.now()
  const browser = spawn(
    findBrowser(),
    [
      `--user-data-dir=${profile}`,
      '--remote-debugging-port=0',
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-extensions',
      '--disable-sync',
      '--disable-component-update',
      '--disable-background-networking',
      '--password-store=basic',
      ...(headless ? ['--headless'] : []),
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      '--app=data:text/html,Empty',
    ],
    { stdio: 'ignore' },
  )
  try {
    const { painted } = await firstPage(profile, 'data:')
    return painted - start
  } finally {
    await end(browser)
  }
}

async function startProgram(isLast) {
  const data = join(folder, 'data')
  const start = Date.now()
  const program = spawn(
    process.execPath,
    [
      `--import=data:text/javascript,${encodeURIComponent(probe)}`,
      at('dist/main/entry.mjs'),
      '--data-dir',
      data,
      '--remote-debugging-port=0',
    ],
    { stdio: ['ignore', 'ignore', 'inherit', 'ipc'], env: { ...process.env, HOME: folder } },
  )
  try {
    const { painted, page } = await firstPage(join(data, 'desktop/profile'), 'http:')
    program.send('tell')
    const [block] = await once(program, 'message')
    const trips = await measureTrips(page)
    if (isLast) agentCalls = await measureAgentCalls(page)
    return { program: painted - start, block, ...trips }
  } finally {
    await end(program)
  }
}

/** The first window's page and when it was painted. Looks late, so that looking costs the start nothing. */
async function firstPage(profile, protocol) {
  await sleep(2500)
  const portFile = join(profile, 'DevToolsActivePort')
  while (!existsSync(portFile)) await sleep(100)
  const [port] = readFileSync(portFile, 'utf8').split('\n')
  rmSync(portFile) // The next round's browser writes its own.
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const [page] = browser.contexts()[0].pages()
  await page.waitForURL((url) => url.protocol === protocol)
  const paint = await page.waitForFunction(() => performance.getEntriesByName('first-contentful-paint')[0])
  const painted = await paint.evaluate(({ startTime }) => performance.timeOrigin + startTime)
  return { page, painted }
}

/** Round trips in one page: of a structured call, and of as many bytes to a server that only sends them back. */
async function measureTrips(page) {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  server.on('connection', (socket) => socket.on('message', (data) => socket.send(data)))
  await once(server, 'listening')

  // The pages' content policy forbids every other server.
  const session = await page.context().newCDPSession(page)
  await session.send('Page.setBypassCSP', { enabled: true })
  await page.reload()
  await page.waitForFunction(() => globalThis.WindowBridge)
  const trips = await page.evaluate(async (port) => {
    const time = async (trip) => {
      for (let i = 0; i < 50; i++) await trip()
      const start = performance.now()
      for (let i = 0; i < 500; i++) await trip()
      return (performance.now() - start) / 500
    }
    const socket = new WebSocket(`ws://127.0.0.1:${port}`)
    socket.binaryType = 'arraybuffer'
    await new Promise((resolve) => socket.addEventListener('open', resolve))
    const bytes = new Uint8Array(100)
    const echo = await time(() => {
      const answer = new Promise((resolve) => socket.addEventListener('message', resolve, { once: true }))
      socket.send(bytes)
      return answer
    })
    const call = await time(() =>
      WindowBridge.rpc.invoke('havrindel.v1.ApplicationService', 'getAbout', new Uint8Array()),
    )
    return { call, echo }
  }, server.address().port)
  for (const client of server.clients) client.terminate()
  server.close()
  return trips
}

async function end(child) {
  child.kill('SIGTERM')
  await once(child, 'exit')
}

function median(values) {
  return values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)]
}
