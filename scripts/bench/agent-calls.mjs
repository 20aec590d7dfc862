import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { connect } from 'node:net'
import { createInterface } from 'node:readline'
import { at } from '../setup.mjs'

const CALLS = 2000

/**
 * How long an agent waits for `get_issue`, by way of its MCP server program and a running Ivra, beside an echo of as many
 * bytes over a bare socket to another process. Milliseconds; the project of the tab gets one more issue.
 */
export async function measureAgentCalls({ socketPath, tabId }) {
  const agent = spawn(process.execPath, [at('resources/mcp-server.mjs')], {
    env: { HAVRINDEL_SOCKET: socketPath, TAB_ID: tabId },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const answers = createInterface(agent.stdout)[Symbol.asyncIterator]()
  let bytes = 0
  const callTool = async (name, args) => {
    const request = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: args } }
    agent.stdin.write(`${JSON.stringify(request)}\n`)
    const { value: line } = await answers.next()
    bytes = line.length
    const { content, isError } = JSON.parse(line).result
    if (isError) throw new Error(content[0].text)
    return JSON.parse(content[0].text)
  }
  try {
    const { number } = await callTool('create_issue', { title: 'Measure', body: 'How long does it take to read this?' })
    const call = await time(() => callTool('get_issue', { issue_number: number }))
    return { call, echo: await measureEcho(`${socketPath}.echo`, bytes) }
  } finally {
    agent.kill()
  }
}

async function measureEcho(path, bytes) {
  const program = `require('net').createServer((socket) => socket.pipe(socket)).listen(process.argv[1], () => process.send(''))`
  const server = spawn(process.execPath, ['-e', program, path], { stdio: ['ignore', 'ignore', 'inherit', 'ipc'] })
  await once(server, 'message')
  const socket = connect(path)
  try {
    const lines = createInterface(socket)[Symbol.asyncIterator]()
    const line = `${'x'.repeat(bytes)}\n`
    return await time(() => {
      socket.write(line)
      return lines.next()
    })
  } finally {
    socket.destroy()
    server.kill()
    rmSync(path, { force: true })
  }
}

/** The median and the 99th percentile of many trips, one after another. */
async function time(trip) {
  for (let i = 0; i < CALLS / 10; i++) await trip()
  const times = []
  for (let i = 0; i < CALLS; i++) {
    const start = performance.now()
    await trip()
    times.push(performance.now() - start)
  }
  times.sort((one, other) => one - other)
  return { median: times[CALLS / 2], percentile99: times[CALLS * 0.99] }
}
