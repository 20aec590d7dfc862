import { spawnSync } from 'node:child_process'
import { EventEmitter, once } from 'node:events'
import { expect, it, vi } from 'vitest'
import { buildMcpServer, connectToMcpServer } from '../../test/builders/agents'
import { startBridge } from '../../test/builders/bridge'

it('offers the tools to its agent, runs them for its tab, and reports the traffic', async () => {
  const { socketPath, setRequestHandler, setLogHandler } = await startBridge()
  const traffic: { direction: string; content: unknown }[] = []
  setRequestHandler(async (method, params) => ({ method, params }))
  setLogHandler((record) => traffic.push(record))
  const agent = await connectToMcpServer(await buildMcpServer(), {
    ...{ HAVRINDEL_SOCKET: socketPath, TAB_ID: 't1', IVRA_RUN_ID: 'r1' },
  })
  expect((await agent.listTools()).tools).toHaveLength(55)

  const args = { issue_number: 7, data: 'A'.repeat(5000), filename: 'a\u2028b', tabId: 't2' }
  const { content } = await agent.callTool({ name: 'upload_issue_attachment', arguments: args })
  const params = { ...args, tab_id: 't1', tabId: 't1', run_id: 'r1' }
  expect(content).toEqual([
    { type: 'text', text: JSON.stringify({ method: 'uploadIssueAttachment', params }, null, 2) },
  ])

  // The agent may have its answer before the log has its copy.
  await vi.waitUntil(() => traffic.length === 7)
  const shortened = expect.stringMatching(/^A{40}… \(5000 /)
  expect(traffic).toMatchObject([
    { direction: 'in', content: { method: 'initialize' } },
    { direction: 'out', content: { result: { serverInfo: { name: 'havrindel' } } } },
    { direction: 'in', content: { method: 'notifications/initialized' } },
    { direction: 'in', content: { method: 'tools/list' } },
    { direction: 'out', content: { result: { tools: expect.any(Array) } } },
    { direction: 'in', content: { params: { arguments: { data: shortened, filename: args.filename } } } },
    { direction: 'out', content: { result: { content: [{ type: 'text' }] } } },
  ])
})

it('tells the agent when Ivra is not there, and finds it again', async () => {
  const first = await startBridge()
  await first.bridge.stop()
  const agent = await connectToMcpServer(await buildMcpServer(), { HAVRINDEL_SOCKET: first.socketPath })
  const call = async () => (await agent.callTool({ name: 'get_issue', arguments: { issue_number: 7 } })).content
  expect(await call()).toMatchObject([{ text: expect.stringContaining('Not connected') }])

  const second = await startBridge(first.socketPath)
  const calls = new EventEmitter()
  second.setRequestHandler(async (method) => {
    calls.emit(method)
    return new Promise(() => {})
  })
  const unanswered = call()
  await once(calls, 'getIssue')
  await second.bridge.stop()
  expect(await unanswered).toMatchObject([{ text: expect.stringContaining('ended before it answered') }])

  const third = await startBridge(first.socketPath)
  // Without a tab, Ivra knows the project by the directory.
  third.setRequestHandler(async (_, { started_in }) => started_in)
  expect(await call()).toMatchObject([{ text: JSON.stringify(process.cwd()) }])
})

it('goes on when an agent ends a server by its name', async () => {
  const agent = await connectToMcpServer(await buildMcpServer(), {})
  // Among the children of this process only: the machine has other servers.
  spawnSync('pkill', ['-P', `${process.pid}`, '-f', 'server'])
  expect((await agent.listTools()).tools).not.toEqual([])
})
