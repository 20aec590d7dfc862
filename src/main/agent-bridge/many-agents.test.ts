import { connect } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { tokenOfRun } from '@main/core/settings/run-token'
import { NdjsonDecoder } from '@shared/ndjson-decoder'
import { expect, it, vi } from 'vitest'
import { bridgeShim, buildMcpServer, connectToMcpServer } from '../../../test/builders/agents'
import { freePort, startBridge } from '../../../test/builders/bridge'

vi.setConfig({ testTimeout: 60_000 })

it.each(['socket', 'HTTP'])(
  'gives 20 agents at once, each with 100 open calls, their own answers over %s',
  async (way) => {
    const { bridge, socketPath, setRequestHandler } = await startBridge()
    const padding = 'x'.repeat(10_000)
    setRequestHandler(async (_method, { tab_id, issue_number }) => {
      await sleep((Number(issue_number) * 7) % 20) // Answers overtake each other.
      return { tab_id, issue_number, padding }
    })
    const port = await freePort()
    await bridge.startHttp({ port, token: 'secret' })
    const program = way === 'HTTP' ? bridgeShim : await buildMcpServer()
    const agents = await Promise.all(
      Array.from({ length: 20 }, async (_, index) => {
        const tab = `tab-${index}`
        const token = tokenOfRun('secret', { tabId: tab })
        const inSandbox = { IVRA_BRIDGE_URL: `http://127.0.0.1:${port}`, IVRA_BRIDGE_TOKEN: token, IVRA_TAB_ID: tab }
        const onHost = { HAVRINDEL_SOCKET: socketPath, TAB_ID: tab }
        return { tab, client: await connectToMcpServer(program, way === 'HTTP' ? inSandbox : onHost) }
      }),
    )

    const callAll = () =>
      Promise.all(
        agents.flatMap(({ tab, client }) =>
          Array.from({ length: 100 }, async (_, issue_number) => {
            const { content } = await client.callTool({ name: 'get_issue', arguments: { issue_number } })
            const answer = JSON.parse((content as { text: string }[])[0]?.text ?? '')
            if (answer.tab_id !== tab || answer.issue_number !== issue_number) throw new Error(`Mixed up: ${answer}`)
          }),
        ),
      )
    await callAll()
    const before = usedMemory()
    await callAll()
    // Kept, these 2000 answers would take 20 MB.
    expect(usedMemory() - before).toBeLessThan(10_000_000)
  },
)

it('survives 100,000 malformed records, and answers only the sender', async () => {
  const { socketPath, setRequestHandler, setLogHandler } = await startBridge()
  setRequestHandler(async (method, params) => {
    if (method === 'fail') throw new Error('No')
    return params.own
  })
  setLogHandler(() => {})
  const random = randomNumbers(20)

  async function misbehave(agent: number): Promise<void> {
    const { bytes, expected } = writeNonsense(`agent-${agent}`, random)
    const socket = connect(socketPath)
    const answers: Record<string, unknown> = {}
    const decoder = new NdjsonDecoder()
    const done = new Promise<void>((resolve) => {
      let missing = Object.keys(expected).length
      socket.on('close', resolve).on('error', () => {})
      decoder.onMessage((answer) => {
        answers[(answer as { id: string }).id] = answer
        if (--missing === 0) resolve()
      })
    })
    socket.on('data', (piece) => decoder.feed(piece))

    const patient = random() < 0.7
    const length = patient ? bytes.length : bytes.length * random()
    for (let end = 0; end < length; ) {
      const start = end
      end += 1 + Math.floor(random() * 50_000)
      socket.write(bytes.subarray(start, end))
      if (random() < 0.1) await sleep(0)
    }
    if (patient) await done
    socket.destroy()
    const received = Object.fromEntries(Object.keys(answers).map((id) => [id, expected[id]]))
    expect(answers).toEqual(patient ? expected : received)
  }

  for (let agent = 0; agent < 100; agent += 10) {
    await Promise.all(Array.from({ length: 10 }, (_, index) => misbehave(agent + index)))
  }
})

/** A thousand records, some of them requests; `expected` holds the answers to these by their id. */
function writeNonsense(sender: string, random: () => number) {
  const pick = (...values: unknown[]) => values[Math.floor(random() * values.length)]
  const expected: Record<string, unknown> = {}
  const records = Array.from({ length: 1000 }, (_, index) => {
    const id = `${sender}-${index}`
    const request = { type: 'adapter-request', id, method: 'get', params: { own: id } }
    const kind = random()
    if (kind < 0.3) {
      expected[id] = { type: 'adapter-response', id, result: id }
      return JSON.stringify(request)
    }
    if (kind < 0.5) {
      expected[id] = { type: 'adapter-response', id, error: expect.any(String) }
      const fault = pick({ method: 7 }, { method: 'fail' }, { params: null }, { params: [1] })
      return JSON.stringify(Object.assign(request, fault))
    }
    if (kind < 0.6) return JSON.stringify(request).slice(0, random() * 60)
    if (kind < 0.7) return Buffer.from(Array.from({ length: 80 }, () => random() * 256))
    if (kind < 0.7002) return `"${'x'.repeat(3_000_000)}"`
    return JSON.stringify(pick(null, 7, [], '', {}, { type: 'mcp-log' }, { ...request, type: pick('x', 1, null, {}) }))
  })
  return { expected, bytes: Buffer.concat(records.flatMap((record) => [Buffer.from(record), Buffer.from('\n')])) }
}

/** The same numbers from 0 to 1 in every run. */
function randomNumbers(seed: number): () => number {
  let state = seed
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return state / 2 ** 32
  }
}

function usedMemory(): number {
  setFlagsFromString('--expose-gc')
  runInNewContext('gc')()
  return process.memoryUsage().heapUsed
}
