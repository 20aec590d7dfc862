import { randomBytes, timingSafeEqual } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { type IncomingMessage, type Server, type ServerResponse, request as sendRequest } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { extname, join, resolve, sep } from 'node:path'
import type { Duplex } from 'node:stream'
import { MAX_MESSAGE_BYTES, type PageSockets } from './page-messages'
import type { AppPage, ShellWindow, WindowOptions } from './shell'

interface PageServerNeeds {
  pagesDir: string
  contentPolicy: string
  devServerUrl?: string
  /** A name under `.localhost` for the page that shows notifications. */
  notifierHost: string
  windowOf(id: number): (ShellWindow & { options: WindowOptions }) | undefined
  sockets: PageSockets
  /** The HTML that the browser's first window shows while it waits for its page. */
  emptyPage(): string
}

export interface PageServer {
  origin: string
  notifierOrigin: string
  /** Only Ivra's own pages have this cookie. */
  cookie: { name: string; value: string }
  close(): void
}

const TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
}

/** Serves the windows' pages, and only to the windows. `server` listens on 127.0.0.1. */
export function servePages(server: Server, needs: PageServerNeeds): PageServer {
  // Read before it is asked for: by then the starting application keeps this thread busy.
  const builtIndex = needs.devServerUrl ? undefined : readFile(join(needs.pagesDir, 'index.html'), 'utf8')
  builtIndex?.catch(() => {})
  const cookie = { name: 'session', value: randomBytes(32).toString('hex') }
  server.on('request', (request, response) => {
    response.setHeader('X-Content-Type-Options', 'nosniff')
    answerRequest(request, response).catch((error: NodeJS.ErrnoException) => {
      if (response.headersSent) response.destroy()
      else
        sendText(response, error.code === 'ENOENT' ? 404 : 500, error.code === 'ENOENT' ? 'Not found' : error.message)
    })
  })
  const { port } = server.address() as AddressInfo
  const host = `127.0.0.1:${port}`
  const notifier = `${needs.notifierHost}.localhost:${port}`

  /** Two pages without content need no cookie: the first comes before there is one, the other has its own host. */
  const isEmptyPage = ({ headers, url, method }: IncomingMessage) =>
    (headers.host === host || headers.host === notifier) && url === '/' && method === 'GET'

  const isOurs = ({ headers }: IncomingMessage) =>
    headers.host === host &&
    (headers.origin === undefined || headers.origin === `http://${host}`) &&
    hasCookie(headers.cookie, cookie)

  async function answerRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (isEmptyPage(request)) return sendText(response, 200, needs.emptyPage(), TYPES['.html'])
    if (!isOurs(request)) return sendText(response, 403, 'Forbidden')
    const path = new URL(request.url ?? '/', `http://${host}`).pathname
    const [, id, action] = path.match(/^\/window\/(\d+)(\/sync)?$/) ?? []
    const window = id ? needs.windowOf(Number(id)) : undefined
    if (id && !window) return sendText(response, 404, 'Not found')

    if (window && action) {
      if (request.method !== 'POST' || window.options.content.kind !== 'app') return sendText(response, 405, 'Refused')
      const answer = needs.sockets.answerSyncRequest(window, await readBody(request))
      return sendText(response, 200, answer, 'application/json; charset=utf-8')
    }
    if (request.method !== 'GET' && request.method !== 'HEAD') return sendText(response, 405, 'Refused')
    if (window) return sendWindowPage(response, window.options)
    response.setHeader('Content-Security-Policy', needs.contentPolicy)
    if (needs.devServerUrl) return passOn(request, response, needs.devServerUrl)
    await sendFile(response, needs.pagesDir, path)
  }

  async function sendWindowPage(response: ServerResponse, { content, title }: WindowOptions): Promise<void> {
    response.setHeader('Cache-Control', 'no-store')
    // An origin of its own keeps a self-contained page from everything here, the window bridge included.
    const policy = content.kind === 'app' ? needs.contentPolicy : SEPARATE_ORIGIN
    response.setHeader('Content-Security-Policy', policy)
    const html =
      content.kind === 'html' ? content.html : appPage(await (builtIndex ?? fetchIndex(needs.devServerUrl)), content)
    sendText(response, 200, withTitle(html, title), TYPES['.html'])
  }

  server.on('upgrade', (request, connection, head) => {
    connection.on('error', () => {})
    const id = request.url?.match(/^\/window\/(\d+)\/messages$/)?.[1]
    const window = id ? needs.windowOf(Number(id)) : undefined
    // Pages in a browser always name their origin here.
    if (!isOurs(request) || !request.headers.origin) refuse(connection)
    else if (window?.options.content.kind === 'app') needs.sockets.connect(window, request, connection, head)
    else if (needs.devServerUrl && !id) passOnUpgrade(request, connection, head, needs.devServerUrl)
    else refuse(connection)
  })

  return {
    origin: `http://${host}`,
    notifierOrigin: `http://${notifier}`,
    cookie,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

const SEPARATE_ORIGIN = 'sandbox allow-scripts allow-modals allow-popups allow-popups-to-escape-sandbox'

/** The page with the values that must be there before any script has run. */
function appPage(index: string, { start, rootAttributes = {} }: AppPage): string {
  const attributes = Object.entries(rootAttributes)
    .map(([name, value]) => ` ${name}="${value.replaceAll('&', '&amp;').replaceAll('"', '&quot;')}"`)
    .join('')
  // Escaped, a value cannot end the script element.
  const values = JSON.stringify({ ...start, systemFrame: true }).replaceAll('<', '\\u003c')
  return index
    .replace(/<html/i, () => `<html${attributes}`)
    .replace(/<head[^>]*>/i, (head) => `${head}<script type="application/json" id="page-start">${values}</script>`)
}

function withTitle(html: string, title: string | undefined): string {
  if (title === undefined) return html
  const escaped = title.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  return html.replace(/<title>[^<]*<\/title>/i, () => `<title>${escaped}</title>`)
}

async function fetchIndex(devServerUrl: string | undefined): Promise<string> {
  const response = await fetch(new URL('/index.html', devServerUrl))
  if (!response.ok) throw new Error(`The development server answered ${response.status}.`)
  return response.text()
}

async function sendFile(response: ServerResponse, folder: string, path: string): Promise<void> {
  const file = resolve(folder, `.${decodeURIComponent(path)}`)
  const type = TYPES[extname(file)]
  if (!file.startsWith(resolve(folder) + sep) || !type) return sendText(response, 404, 'Not found')
  const content = await readFile(file)
  // The build names these files after their content.
  response.setHeader('Cache-Control', path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache')
  response.setHeader('Content-Type', type)
  response.end(content)
}

function sendText(response: ServerResponse, status: number, text: string, type = TYPES['.txt']): void {
  response.writeHead(status, { 'Content-Type': type })
  response.end(text)
}

async function readBody(request: IncomingMessage): Promise<string> {
  const parts: Buffer[] = []
  let size = 0
  for await (const part of request as AsyncIterable<Buffer>) {
    size += part.length
    if (size > MAX_MESSAGE_BYTES) throw new Error('The request is too large.')
    parts.push(part)
  }
  return Buffer.concat(parts).toString()
}

function hasCookie(header: string | undefined, { name, value }: PageServer['cookie']): boolean {
  const expected = Buffer.from(`${name}=${value}`)
  return (header ?? '').split(/; ?/).some((pair) => {
    const given = Buffer.from(pair)
    return given.length === expected.length && timingSafeEqual(given, expected)
  })
}

function refuse(connection: Duplex): void {
  connection.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n')
}

/** The development server knows nothing of our host name and cookie. */
function headersFor(devServer: URL, { headers }: IncomingMessage) {
  const { cookie: _cookie, origin, ...others } = headers
  return { ...others, host: devServer.host, ...(origin && { origin: devServer.origin }) }
}

function passOn(request: IncomingMessage, response: ServerResponse, devServerUrl: string): Promise<void> {
  const target = new URL(devServerUrl)
  const options = { method: request.method, path: request.url, headers: headersFor(target, request) }
  return new Promise((done, failed) => {
    const forwarded = sendRequest(target, options, (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.headers)
      answer.pipe(response)
      response.on('close', done)
    })
    forwarded.on('error', failed)
    request.pipe(forwarded)
  })
}

function passOnUpgrade(request: IncomingMessage, connection: Duplex, head: Buffer, devServerUrl: string): void {
  const target = new URL(devServerUrl)
  const upstream = connect(Number(target.port || 80), target.hostname, () => {
    const headers = Object.entries(headersFor(target, request))
    upstream.write(
      `GET ${request.url} HTTP/1.1\r\n${headers.map(([name, value]) => `${name}: ${value}\r\n`).join('')}\r\n`,
    )
    upstream.write(head)
    upstream.pipe(connection).pipe(upstream)
  })
  upstream.on('error', () => connection.destroy())
  connection.on('close', () => upstream.destroy())
}
