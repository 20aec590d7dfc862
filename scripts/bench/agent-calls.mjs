import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import { create, fromBinary, toBinary } from '@bufbuild/protobuf'
import { runnerImport } from 'vite'
import { at } from '../setup.mjs'

const CALLS = 2000

/**
 * How long an agent waits for `get_issue`, through its MCP server program and a running Ivra, beside an echo of as many
 * bytes by another process at a bare socket. In milliseconds. `page` is the start-up page of an Ivra whose data may be
 * thrown away.
 */
export async function measureAgentCalls(page) {
  const folder = mkdtempSync(join(tmpdir(), 'ivra-bench-'))
  const tabId = await createTab(page, folder)
  const agent = spawn(process.execPath, [at('resources/mcp-server.mjs')], {
    env: { HAVRINDEL_SOCKET: await page.evaluate(() => WindowBridge.getMcpSocketPath()), TAB_ID: tabId },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  try {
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
    const { number } = await callTool('create_issue', { title: 'Measure', body: 'How long does it take to read this?' })
    const call = await time(() => callTool('get_issue', { issue_number: number }))
    return { call, echo: await measureEcho(join(folder, 'echo.sock'), bytes) }
  } finally {
    agent.kill()
    rmSync(folder, { recursive: true })
  }
}

/** Adds a project with the tab of one agent, and gives the tab's id. */
async function createTab(page, folder) {
  const schema = async (file) => (await runnerImport(at(`src/shared/schema/havrindel/${file}_pb.ts`))).module
  const { RepositoryWindowService } = await schema('v1/repository_window')
  const { IvraDirectoryService } = await schema('v2/ivra_directory')
  const call = async ({ parent, localName, input, output }, request) => {
    const args = [parent.typeName, localName, [...toBinary(input, create(input, request))]]
    const answer = await page.evaluate(
      async ([service, method, bytes]) => [...(await WindowBridge.rpc.invoke(service, method, new Uint8Array(bytes)))],
      args,
    )
    return fromBinary(output, new Uint8Array(answer))
  }

  const directoryPath = join(folder, 'project')
  const git = (...args) => execFileSync('git', ['-C', directoryPath, ...args])
  execFileSync('git', ['init', '--quiet', '--initial-branch=main', directoryPath])
  git('-c', 'user.name=Test', '-c', 'user.email=test@example.com', 'commit', '--quiet', '--allow-empty', '-m', 'Begin')

  await page.getByText("I've read and agree to the").click()
  await page.getByRole('button', { name: 'Accept & Continue' }).click()
  const { createRepository, createTab } = RepositoryWindowService.method
  const deadline = Date.now() + 30_000
  let added
  while (!added) {
    // Fails until the database is ready.
    added = await call(createRepository, { directoryPath, vcsUsername: 'Test' }).catch((error) => {
      if (Date.now() > deadline) throw error
      return sleep(100)
    })
  }
  await call(IvraDirectoryService.method.syncIvraDirectory, { directoryPath })
  const { tab } = await call(createTab, { repositoryWindowId: added.repository.id, name: 'Agent', role: 'worker' })
  return tab.id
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
