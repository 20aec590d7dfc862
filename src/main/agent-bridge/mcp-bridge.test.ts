import { EventEmitter, once } from 'node:events'
import { existsSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { describe, expect, it, onTestFinished } from 'vitest'
import { startBridge } from '../../../test/builders/bridge'
import { temporaryFolder } from '../../../test/builders/temporary-folder'
import { startMcpBridge } from './start-mcp-bridge'

/** Speaks to the bridge as the agents' MCP server does. */
async function connectAgent(socketPath: string) {
  const socket = connect(socketPath)
  await once(socket, 'connect')
  onTestFinished(() => void socket.destroy())
  const lines = createInterface(socket)[Symbol.asyncIterator]()
  return {
    socket,
    send: (...records: unknown[]) => socket.write(records.map((record) => `${JSON.stringify(record)}\n`).join('')),
    receive: async () => JSON.parse((await lines.next()).value),
  }
}

const request = (id: unknown, method: string, params: unknown = {}) => ({ type: 'adapter-request', id, method, params })

describe('the bridge', () => {
  it('answers each request as soon as its handler is done, and passes failures on as text', async () => {
    const { socketPath, setRequestHandler } = await startBridge()
    const agent = await connectAgent(socketPath)

    agent.send(request(0, 'getIssue'))
    const type = 'adapter-response'
    expect(await agent.receive()).toEqual({ type, id: 0, error: 'MCP bridge handlers not yet initialized' })

    let release = () => {}
    const slow = new Promise<void>((resolve) => {
      release = resolve
    })
    setRequestHandler(async (method, params) => {
      if (method === 'askUser') await slow
      if (method === 'fail') throw new Error('No such issue')
      if (method === 'nothing') return undefined
      if (method === 'unsendable') return 1n
      return params
    })
    agent.send(request('slow', 'askUser', { tab_id: 't1' }), request(2, 'fail'), { type: 'other', id: 9 }, null, 7)
    expect(await agent.receive()).toEqual({ type, id: 2, error: 'No such issue' })
    agent.send(request(3, 'nothing'))
    expect(await agent.receive()).toEqual({ type, id: 3 })
    agent.send(request(4, 'unsendable'))
    expect(await agent.receive()).toEqual({ type, id: 4, error: expect.stringContaining('BigInt') })
    agent.send({ type: 'adapter-request', id: 5, method: 'getIssue' })
    expect(await agent.receive()).toEqual({ type, id: 5, error: expect.stringContaining('params') })
    release()
    expect(await agent.receive()).toEqual({ type, id: 'slow', result: { tab_id: 't1' } })
  })

  it('tells the log which connection a record came from', async () => {
    const { socketPath, setRequestHandler, setLogHandler } = await startBridge()
    const seen: [unknown, object][] = []
    setRequestHandler(async () => {})
    setLogHandler((record, connection) => seen.push([record.content, connection]))
    const agents = [await connectAgent(socketPath), await connectAgent(socketPath)]
    for (const agent of agents) {
      const log = { type: 'mcp-log', direction: 'in', timestamp: 'now', content: { id: 1 } }
      agent.send(log, log, request(1, 'done'))
      await agent.receive()
    }

    expect(seen.map(([content]) => content)).toEqual(Array(4).fill({ id: 1 }))
    expect(seen[0]?.[1]).toBe(seen[1]?.[1])
    expect(seen[0]?.[1]).not.toBe(seen[2]?.[1])
  })

  it('outlives an agent that leaves before its answer, and ends open connections when it stops', async () => {
    const { bridge, socketPath, setRequestHandler } = await startBridge()
    const calls = new EventEmitter()
    setRequestHandler(async (method) => {
      if (method !== 'slow') return 'here'
      calls.emit('begun')
      await once(calls, 'finish')
      return 'x'.repeat(1_000_000)
    })
    const leaver = await connectAgent(socketPath)
    leaver.send(request(1, 'slow'))
    await once(calls, 'begun')
    leaver.socket.destroy()
    calls.emit('finish')

    const stayer = await connectAgent(socketPath)
    stayer.send(request(1, 'quick'))
    expect(await stayer.receive()).toMatchObject({ result: 'here' })

    const closed = once(stayer.socket, 'close')
    await bridge.stop()
    await closed
    expect(existsSync(socketPath)).toBe(false)
  })

  it.skipIf(process.platform === 'win32')('replaces a socket left by a killed run, but no other file', async () => {
    const folder = temporaryFolder()
    const socketPath = join(folder, 'stale.sock')
    const killed = createServer().listen(join(folder, 'first.sock'))
    await once(killed, 'listening')
    // Node removes the file it made; under another name the socket stays behind, as after a kill.
    renameSync(join(folder, 'first.sock'), socketPath)
    await new Promise((resolve) => killed.close(resolve))
    expect(statSync(socketPath).isSocket()).toBe(true)

    await startBridge(socketPath)
    expect(statSync(socketPath).mode & 0o777).toBe(0o600)

    const notes = join(folder, 'notes.txt')
    writeFileSync(notes, 'mine')
    await expect(startMcpBridge(notes)).rejects.toThrow('EADDRINUSE')
    expect(readFileSync(notes, 'utf8')).toBe('mine')
  })
})
