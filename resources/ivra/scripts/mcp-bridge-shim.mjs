// The MCP server of agents in a sandbox or container: it hands every message to Ivra on the host.
import { request } from 'node:http'

const { IVRA_BRIDGE_URL: bridge, IVRA_BRIDGE_TOKEN: token, IVRA_TAB_ID: tab, IVRA_RUN_ID: run } = process.env

let line = ''
process.stdin
  .setEncoding('utf8')
  .on('data', (text) => {
    // Since version 24 Node's readline would also break lines at U+2028, which JSON texts may contain.
    const [rest, ...beginnings] = text.split('\n')
    line += rest
    for (const beginning of beginnings) {
      void forward(line)
      line = beginning
    }
  })
  // The agent is gone, and nobody waits any longer for an answer of the user.
  .on('end', () => process.exit())

async function forward(line) {
  if (!line.trim()) return
  let message
  try {
    message = JSON.parse(line)
  } catch {
    return reply({ jsonrpc: '2.0', id: null, error: { code: -32700, message: 'Parse error' } })
  }
  try {
    const answer = await post(line)
    if (answer) reply(JSON.parse(answer))
  } catch (error) {
    if (message?.method === undefined || message.id === undefined) return
    reply({ jsonrpc: '2.0', id: message.id, error: { code: -32603, message: error.message } })
  }
}

function reply(message) {
  process.stdout.write(`${JSON.stringify(message)}\n`)
}

/** The body of the answer, empty for a notification. `fetch` would give up after five minutes, a user may take ten. */
function post(body) {
  return new Promise((resolve, reject) => {
    const unreachable = (error) =>
      reject(new Error(`Ivra cannot be reached at ${bridge}: ${error.message || error.code}. Is it running?`))
    let sent
    try {
      sent = request({ ...route(new URL(`${bridge}/mcp/${tab}`)), method: 'POST', agent: false })
    } catch (error) {
      return unreachable(error)
    }
    sent.setHeader('Authorization', `Bearer ${token}`)
    sent.setHeader('Content-Type', 'application/json')
    if (run) sent.setHeader('X-Ivra-Run', run)
    sent.on('error', unreachable)
    sent.on('response', async (response) => {
      try {
        let text = ''
        for await (const part of response.setEncoding('utf8')) text += part
        if (response.statusCode < 300) resolve(text)
        else reject(new Error(`Ivra refused the call with status ${response.statusCode}: ${text}`))
      } catch (error) {
        unreachable(error)
      }
    })
    sent.end(body)
  })
}

/** A sandbox may let requests out through its proxy only. Unlike curl, Node does not look for one by itself. */
function route(url) {
  const proxy = process.env.http_proxy || process.env.HTTP_PROXY
  const direct = (process.env.no_proxy || process.env.NO_PROXY || '').split(',').map((host) => host.trim())
  const target = { hostname: url.hostname, port: url.port, path: url.pathname }
  if (!proxy || direct.some((host) => host === '*' || host === url.hostname)) return target
  const { hostname, port } = new URL(proxy)
  return { hostname, port, path: url.href, headers: { Host: url.host } }
}
