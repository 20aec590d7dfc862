import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { findBrowser } from '@main/desktop/find-browser'
import { WebSocketServer } from 'ws'
import { median } from './median.mjs'
import { connect, end, startProgram } from './program.mjs'

const ROUNDS = 5
const headless = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY

/** The start and a page's calls, each beside the least that the browser itself needs for it. */
export async function measure(folder) {
  const rounds = []
  // The first round fills the browser's profile and the disk cache, and does not count.
  for (let round = 0; round <= ROUNDS; round++) {
    const figures = { window: await openEmptyWindow(folder), ...(await openProgram(folder)) }
    if (round > 0) rounds.push(figures)
  }
  const show = (name, digits = 0) => `${median(rounds.map((figures) => figures[name])).toFixed(digits)} ms`
  const ratio = (name, least) => `${median(rounds.map((figures) => figures[name] / figures[least])).toFixed(2)} ×`
  return [
    [
      'Start to painted boot steps, beside an empty window',
      `${ratio('program', 'window')} (${show('program')})`,
      '1.5 ×',
    ],
    ['Longest block of the main process while starting', show('block'), '50 ms'],
    ['Structured call of a page, beside a bare WebSocket echo', `${ratio('call', 'echo')} (${show('call', 2)})`, '2 ×'],
  ]
}

async function openEmptyWindow(folder) {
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

async function openProgram(folder) {
  const start = Date.now()
  const program = startProgram(folder)
  try {
    const { painted, page } = await firstPage(program.profile, 'http:')
    const block = await program.longestBlock()
    return { program: painted - start, block, ...(await measureTrips(page)) }
  } finally {
    await program.end()
  }
}

/** The first window's page and when it was painted. Looks late, so that looking costs the start nothing. */
async function firstPage(profile, protocol) {
  await sleep(2500)
  const [page] = (await connect(profile)).pages()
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
  await sleep(1000) // The page is still busy with itself.
  const trips = await page.evaluate(async (port) => {
    const time = async (trip) => {
      const start = performance.now()
      for (let i = 0; i < 300; i++) await trip()
      return (performance.now() - start) / 300
    }
    const socket = new WebSocket(`ws://127.0.0.1:${port}`)
    socket.binaryType = 'arraybuffer'
    await new Promise((resolve) => socket.addEventListener('open', resolve))
    const bytes = new Uint8Array(100)
    const echo = () => {
      const answer = new Promise((resolve) => socket.addEventListener('message', resolve, { once: true }))
      socket.send(bytes)
      return answer
    }
    const call = () => WindowBridge.rpc.invoke('havrindel.v1.ApplicationService', 'getAbout', new Uint8Array())
    const best = { call: Infinity, echo: Infinity }
    for (let round = 0; round < 5; round++) {
      best.echo = Math.min(best.echo, await time(echo))
      best.call = Math.min(best.call, await time(call))
    }
    return best
  }, server.address().port)
  for (const client of server.clients) client.terminate()
  server.close()
  return trips
}
