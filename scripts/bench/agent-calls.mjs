/*
 * Compares a tool call through an agent's MCP server with the cheapest possible round trip of the
 * same size. The call is timed first, because the length of its answer sets the length of the
 * echoed line; both go through the same timing loop.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { connect } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { withAgent } from './agent.mjs'
import { end, withProgram } from './program.mjs'

const CALLS = 2000

/**
 * How long an agent waits for `get_issue`, beside an echo of as many bytes by another process at a bare socket.
 */
export async function measure(folder) {
  const { call, bytes } = await withProgram(folder, (program) =>
    withAgent(program, folder, async ({ callTool }) => {
      const issue = { title: 'Measure', body: 'How long does it take to read this?' }
      const { answer } = await callTool('create_issue', issue)
      const getIssue = () => callTool('get_issue', { issue_number: answer.number })
      // One more call after the timed ones gives the size of the answer.
      return { call: await time(getIssue), bytes: (await getIssue()).bytes }
    }),
  )
  const echo = await measureEcho(join(folder, 'echo.sock'), bytes)
  const show = ({ median, percentile99 }) => `${median.toFixed(2)} ms, 99 % within ${percentile99.toFixed(2)} ms`
  return [
    ["An agent's call of get_issue", show(call)],
    ['A bare echo at a local socket', show(echo)],
  ]
}

async function measureEcho(path, bytes) {
  const program = `require('net').createServer((socket) => socket.pipe(socket)).listen(process.argv[1], () => process.send(''))`
  const server = spawn(process.execPath, ['-e', program, path], { stdio: ['ignore', 'ignore', 'inherit', 'ipc'] })
  // The child sends this message once it listens, so connecting earlier could find no socket.
  await once(server, 'message')
  const socket = connect(path)
  try {
    const lines = createInterface(socket)[Symbol.asyncIterator]()
    // The newline ends the line for the reader; without it the trip would never finish.
    const line = `${'x'.repeat(bytes)}\n`
    return await time(() => {
      socket.write(line)
      return lines.next()
    })
  } finally {
    socket.destroy()
    await end(server)
  }
}

/** The median and the 99th percentile of many trips, one after another. */
async function time(trip) {
  // 200 untimed trips come first, so that start-up costs stay out of the figures.
  for (let i = 0; i < CALLS / 10; i++) await trip()
  const times = []
  for (let i = 0; i < CALLS; i++) {
    const start = performance.now()
    await trip()
    times.push(performance.now() - start)
  }
  times.sort((one, other) => one - other)
  // In ascending order, index 1000 of 2000 is the median and index 1980 the 99th percentile.
  return { median: times[CALLS / 2], percentile99: times[CALLS * 0.99] }
}
