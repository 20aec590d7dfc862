// Serves the folder "public", and reloads open pages when a file in it changes.
import { watch } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { extname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('public', import.meta.url))
/**
 * PORT=0 is kept, as the string "0" is truthy; the system then picks a free port, so the log line
 * asks the server for it.
 */
const port = Number(process.env.PORT || 3000)
const types = { '.html': 'text/html', '.css': 'text/css', '.js': 'text/javascript', '.svg': 'image/svg+xml' }
const reloadScript = `<script>new EventSource('/changes').onmessage = () => location.reload()</script>`
const openPages = new Set()

const server = createServer(async (request, response) => {
  // The URL parser removes "..", so the path stays inside the folder.
  const { pathname } = new URL(`http://localhost/${request.url.slice(1)}`)
  if (pathname === '/changes') return followChanges(response)

  const file = join(root, pathname === '/' ? 'index.html' : pathname)
  // A missing file and a folder both fail to read, and end as 404.
  const content = await readFile(file).catch(() => undefined)
  if (!content) return response.writeHead(404).end('Not found')
  const type = types[extname(file)] ?? 'application/octet-stream'
  response.writeHead(200, { 'Content-Type': type, 'Cache-Control': 'no-store' })
  // The script goes after the page's own markup, and only into HTML; other files are sent as the
  // bytes that were read.
  response.end(type === 'text/html' ? `${content}${reloadScript}` : content)
})

function followChanges(response) {
  // Sends the headers before there is any event, so the browser's connection opens at once. The
  // response is never ended here, and leaves the set when the page closes it.
  response.writeHead(200, { 'Content-Type': 'text/event-stream' }).flushHeaders()
  openPages.add(response)
  response.on('close', () => openPages.delete(response))
}

watch(root, { recursive: true }, () => {
  for (const page of openPages) page.write('data: changed\n\n')
})

server.listen(port, 'localhost', () => console.log(`Fieldnote is running at http://localhost:${server.address().port}`))
