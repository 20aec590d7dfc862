import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { startServer } from '../../../test/builders/http-server'
import { MAX_MESSAGE_BYTES, PageSockets } from './page-messages'
import { type PageServer, servePages } from './page-server'
import type { ShellWindow, WindowOptions } from './shell'

type TestWindow = ShellWindow & { options: WindowOptions }

const start = { colorScheme: 'auto', bootSkeleton: true, platform: 'linux', defaultShell: '</script><b>' }
const windows = [
  { kind: 'app' as const, route: '/startup', start, rootAttributes: { class: 'boot "x"' } },
  { kind: 'html' as const, html: '<title>Old</title>alone' },
].map(
  (content, index) =>
    ({ id: index + 1, options: { title: 'A & B', width: 1, height: 1, backgroundColor: '', content } }) as TestWindow,
)
const sockets = new PageSockets((id) => windows.find((window) => window.id === id))
let server: PageServer
let own: Record<string, string>
let folder: string

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'pages-'))
  const pagesDir = join(folder, 'pages')
  mkdirSync(pagesDir)
  writeFileSync(join(folder, 'secret.txt'), 'secret')
  writeFileSync(join(pagesDir, 'index.html'), '<html lang="en"><head><title>Old</title></head></html>')
  writeFileSync(join(pagesDir, 'page.js'), 'code')
  server = await serve({ pagesDir })
  own = { cookie: `${server.cookie.name}=${server.cookie.value}` }
})
afterAll(() => {
  server.close()
  rmSync(folder, { recursive: true })
})

async function serve(source: { pagesDir?: string; devServerUrl?: string }): Promise<PageServer> {
  const listening = createServer().listen(0, '127.0.0.1')
  await once(listening, 'listening')
  return servePages(listening, {
    pagesDir: '',
    ...source,
    contentPolicy: "default-src 'self'",
    notifierHost: 'test',
    windowOf: (id) => windows.find((window) => window.id === id),
    sockets,
    emptyPage: () => '',
  })
}

/** `fetch` would neither send a foreign host name nor leave a path as it is. */
function get(
  path: string,
  headers: Record<string, string>,
): Promise<{ status?: number; body: string; policy: unknown }> {
  const { hostname, port } = new URL(server.origin)
  return new Promise((resolve, reject) => {
    request({ hostname, port, path, headers }, async (response) => {
      const parts = await response.toArray()
      const policy = response.headers['content-security-policy']
      resolve({ status: response.statusCode, body: parts.join(''), policy })
    })
      .on('error', reject)
      .end()
  })
}

it.each<{ what: string; path: string; headers: Record<string, string>; status: number }>([
  { what: 'a page', path: '/page.js', headers: {}, status: 200 },
  { what: 'a request without the cookie', path: '/page.js', headers: { cookie: '' }, status: 403 },
  { what: 'a wrong cookie', path: '/page.js', headers: { cookie: `session=${'0'.repeat(64)}` }, status: 403 },
  { what: 'a foreign host name', path: '/page.js', headers: { host: 'attacker.example' }, status: 403 },
  { what: 'a foreign origin', path: '/page.js', headers: { origin: 'http://attacker.example' }, status: 403 },
  { what: 'a page without an origin of its own', path: '/page.js', headers: { origin: 'null' }, status: 403 },
  { what: 'a way out of the folder', path: '/../secret.txt', headers: {}, status: 404 },
  { what: 'an encoded way out of the folder', path: '/..%2fsecret.txt', headers: {}, status: 404 },
  { what: 'an unknown window', path: '/window/9', headers: {}, status: 404 },
])('answers $what with $status', async ({ path, headers, status }) => {
  expect((await get(path, { ...own, ...headers })).status).toBe(status)
})

it('gives a page its start values and root attributes, whatever they contain', async () => {
  const { body, policy } = await get('/window/1', own)
  expect(body).toContain('<html class="boot &quot;x&quot;" lang="en">')
  expect(body).toContain('<title>A &amp; B</title>')
  const values = body.match(/<script type="application\/json" id="page-start">(.*?)<\/script>/)?.[1]
  expect(JSON.parse(values ?? '')).toEqual({ ...start, systemFrame: true })
  expect(policy).toBe("default-src 'self'")
})

it('keeps messages for a page until it connects, and their order', async () => {
  for (const message of ['one', new Uint8Array([2]), 'three']) sockets.send(1, message)
  const received: unknown[] = []
  const socket = connect(1)
  await new Promise<void>((resolve) => {
    socket.on('open', () => sockets.send(1, 'four'))
    socket.on('message', (data: Buffer, isBinary) => {
      received.push(isBinary ? [...data] : String(data))
      if (received.length === 4) resolve()
    })
  })
  expect(received).toEqual(['one', [2], 'three', 'four'])
  socket.terminate()
})

it('keeps a message for the next connection while the last one is closing', async () => {
  const leaving = connect(1)
  await once(leaving, 'open')
  sockets.onMessage(() => setImmediate(() => sockets.send(1, 'late')))
  leaving.send('bye')
  leaving.close()
  await once(leaving, 'close')

  const next = connect(1)
  const [data] = await once(next, 'message')
  expect(String(data)).toBe('late')
  next.terminate()
})

it.each<{ what: string; id: number; headers: Record<string, string> }>([
  { what: 'without the cookie', id: 1, headers: { cookie: '' } },
  { what: 'from a foreign origin', id: 1, headers: { origin: 'http://attacker.example' } },
  { what: 'of a self-contained page', id: 2, headers: {} },
])('refuses a connection $what', async ({ id, headers }) => {
  const error = await new Promise<Error>((resolve) => connect(id, headers).on('error', resolve))
  expect(error.message).toContain('403')
})

it('ends a connection that breaks the rules, and goes on', async () => {
  const closing = (break_: (socket: WebSocket) => void) =>
    new Promise<number>((resolve) => {
      const socket = connect(1)
      socket.on('open', () => break_(socket))
      socket.on('error', () => {})
      socket.on('close', resolve)
    })
  const malformed = await closing((socket) =>
    (socket as unknown as { _socket: NodeJS.WritableStream })._socket.write('junk'),
  )
  const oversized = await closing((socket) => socket.send(Buffer.alloc(MAX_MESSAGE_BYTES + 1)))
  expect([malformed, oversized]).toEqual([1002, 1009])
  expect((await get('/page.js', own)).status).toBe(200)
})

it('takes pages from a development server, which learns nothing of the session', async () => {
  const asked: unknown[] = []
  const vite = await startServer(({ url, headers }, response) => {
    asked.push([url, `http://${headers.host}`, headers.cookie])
    response.end('<html><head></head></html>')
  })
  const developing = await serve({ devServerUrl: `${vite}/` })
  const headers = { cookie: `session=${developing.cookie.value}` }

  const page = await fetch(`${developing.origin}/window/1`, { headers })
  const script = await fetch(`${developing.origin}/entry.ts?x`, { headers })
  expect([await page.text(), script.status]).toEqual([expect.stringContaining('id="page-start"'), 200])
  expect(asked).toEqual([
    ['/index.html', vite, undefined],
    ['/entry.ts?x', vite, undefined],
  ])
  developing.close()
})

function connect(id: number, headers: Record<string, string> = {}): WebSocket {
  const address = `${server.origin.replace('http', 'ws')}/window/${id}/messages`
  return new WebSocket(address, { headers: { ...own, origin: server.origin, ...headers } })
}
