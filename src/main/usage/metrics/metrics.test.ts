import { initLogger } from '@main/core/logging/logger'
import { expect, it, onTestFinished, vi } from 'vitest'
import { startServer } from '../../../../test/builders/http-server'
import { startCollector } from '../../../../test/builders/otlp-collector'
import { createUsageDatabase } from '../../../../test/builders/usage'
import { testOtlpConnection } from './collector'
import { OtlpMetricsService } from './otlp-metrics-service'

const START = '2026-03-10T10:00:00Z'
const until = (condition: () => unknown) => vi.waitUntil(condition, { timeout: 20_000 })

function captureLog(): string[] {
  const messages: string[] = []
  initLogger({ append: ({ message }) => void messages.push(message) })
  onTestFinished(() => initLogger(undefined))
  return messages
}

async function createService() {
  const usage = await createUsageDatabase()
  const request = { model: 'claude-sonnet-4-6', input_tokens: 500_000 }
  usage.addSession('claude', 'c1', START, [request, request])
  const service = new OtlpMetricsService(usage.connection)
  onTestFinished(() => service.stop())
  return { ...usage, service }
}

it('pushes each recent session once per model, labelled with its earliest issue', async () => {
  const { service, addSession, link } = await createService()
  link('claude', 'c1', '#1', { linked_at: '2026-03-10 11:00:00' })
  link('claude', 'c1', '#2', { linked_at: '2026-03-10 10:00:00', command: 'work' })
  addSession('claude', 'sub', START, [{ model: 'claude-sonnet-4-6', output_tokens: 100_000 }], {
    parent_session_id: 'c1',
  })
  addSession('claude', 'old', START, [{}], { updated_at: '2020-01-01 00:00:00' })
  addSession('codex', 'x1', START, [{}])
  addSession('opencode', 'o1', START, [{ model: 'kimi' }], { last_request_end_at: null })
  const { url, exports } = await startCollector()
  service.updateConfig({ endpoint: `${url}//`, authHeader: 'Bearer a', username: 'ann', savingsMultiplier: 0.5 })
  await service.stop()

  expect(exports).toMatchObject([{ path: '/v1/metrics', authorization: 'Bearer a' }])
  const points = exports[0]?.points ?? []
  const valuesOf = (session: string) =>
    points
      .filter(({ attributes }) => attributes['ivra.session.id'] === session)
      .map(({ name, attributes, value }) => [attributes.token_type ?? name, value])
  expect(valuesOf('c1')).toEqual([
    ['input', 1_000_000],
    ['output', 100_000],
    ['cache_write', 0],
    ['cache_read', 0],
    ['ivra.cost.usage', expect.closeTo(2.25)],
    ['ivra.session.count', 1],
    ['ivra.session.duration', 600],
    ['ivra.request.count', 3],
  ])
  expect(valuesOf('o1').map(([name]) => name)).not.toContain('ivra.session.duration')
  expect(points).toHaveLength(8 + 7)
  expect(points[0]?.attributes).toEqual({
    'ivra.user': 'ann',
    'ivra.repository': 'Shop',
    'ivra.session.id': 'c1',
    'ivra.issue.key': '#2',
    'ivra.issue.title': 'Issue #2',
    'ivra.epic.key': '#2',
    'ivra.epic.title': 'Issue #2',
    'ivra.agent.role': 'work',
    'ivra.model': 'claude-sonnet-4-6',
    token_type: 'input',
  })
})

it('pushes the costs that OpenCode has recorded, and estimates only models with a known price', async () => {
  const { service, addSession } = await createService()
  const sonnet = { model: 'claude-sonnet-4-6', input_tokens: 1_000_000 }
  const requests = [
    { ...sonnet, cost_usd: 0.85 },
    { ...sonnet, cost_usd: 0, timestamp: '2026-03-10T11:00:00Z' },
    { model: 'llama-4', input_tokens: 1_000_000, cost_usd: 0 },
  ]
  addSession('opencode', 'o1', START, requests)
  const { url, exports } = await startCollector()
  service.updateConfig({ endpoint: url, savingsMultiplier: 0.5 })
  await service.stop()
  const pushed = exports[0]?.points.filter(({ attributes }) => attributes['ivra.session.id'] === 'o1') ?? []
  const valuesOf = (metric: string) =>
    pushed
      .filter(({ name, attributes }) => name === metric && (attributes.token_type ?? 'input') === 'input')
      .map(({ attributes, value }) => [attributes['ivra.model'], value])
  expect(valuesOf('ivra.cost.usage')).toEqual([
    ['claude-sonnet-4-6', expect.closeTo(0.85 + 1.5)],
    ['llama-4', 0],
  ])
  expect(valuesOf('ivra.token.usage')).toEqual([
    ['claude-sonnet-4-6', 2_000_000],
    ['llama-4', 1_000_000],
  ])
})

it('pushes each session of a busy week once', async () => {
  const { service, addSession } = await createService()
  for (let n = 0; n < 450; n++) addSession('claude', `busy-${n}`, START, [{}])
  const { url, exports } = await startCollector()
  service.updateConfig({ endpoint: url })
  await service.stop()
  const counted = exports[0]?.points.filter(({ name }) => name === 'ivra.session.count') ?? []
  expect(counted).toHaveLength(451)
  expect(new Set(counted.map(({ attributes }) => attributes['ivra.session.id'])).size).toBe(451)
})

it('follows changed prices, labels and headers, and forgets the old points', async () => {
  const { service, link } = await createService()
  const { url, exports } = await startCollector()
  const latest = () => {
    const costs = exports.at(-1)?.points.filter(({ name }) => name === 'ivra.cost.usage') ?? []
    return [
      exports.at(-1)?.authorization,
      ...costs.flatMap(({ attributes, value }) => [attributes['ivra.issue.key'], value]),
    ]
  }
  const expectLatest = (...values: unknown[]) => expect.poll(latest, { timeout: 20_000 }).toEqual(values)

  const withoutPrices = '[{"id":"claude-sonnet-4-6"}]'
  service.updateConfig({ endpoint: `${url}/v1/metrics`, pushIntervalSeconds: 0.2, modelRegistry: withoutPrices })
  await expectLatest(undefined, '', 0)
  link('claude', 'c1', '#1')
  service.updateConfig({ modelRegistry: '[]' })
  await expectLatest(undefined, '#1', expect.closeTo(3))
  service.updateConfig({ authHeader: 'Bearer b' })
  await expectLatest('Bearer b', '#1', expect.closeTo(3))
  expect(new Set(exports.map(({ path }) => path))).toEqual(new Set(['/v1/metrics']))
})

it.each([
  { fault: 'down', endpoint: async () => 'http://127.0.0.1:9', logged: /^Export error: / },
  { fault: 'silent', endpoint: () => startServer(() => {}), logged: /^Export error: .*timeout/ },
  {
    fault: 'refusing',
    endpoint: () => startServer((_, response) => response.writeHead(401).end('Who?')),
    logged: /^Export failed: HTTP 401 Unauthorized: Who\?$/,
  },
])('only logs a collector that is $fault, and keeps trying', async ({ endpoint, logged }) => {
  const { service } = await createService()
  const log = captureLog()
  service.updateConfig({ endpoint: await endpoint(), pushIntervalSeconds: 0.2 })
  await until(() => log.filter((message) => logged.test(message)).length >= 2)
})

it('tests the connection, and repeats no secret in the answer or the log', async () => {
  const { url, exports } = await startCollector()
  const echo = await startServer((request, response) =>
    response.writeHead(403).end(`No ${request.headers.authorization}`),
  )
  const { service } = await createService()
  const log = captureLog()
  const test = (endpoint: string) => testOtlpConnection({ endpoint, authHeader: 'Bearer secret' })

  expect(await test('')).toEqual({ success: false, message: 'No endpoint configured' })
  const { message } = await testOtlpConnection({ endpoint: url, authHeader: 'Bearer \u200bsecret' })
  expect(message).toMatch(/^The authorization header contains a character/)
  expect(await test(url)).toEqual({ success: true, message: '200 OK' })
  expect(exports).toEqual([{ path: '/v1/metrics', authorization: 'Bearer secret', points: [] }])
  expect(await test(echo)).toEqual({ success: false, message: 'HTTP 403 Forbidden: No [redacted]' })
  for (const password of ['secret', 'a@secret', 'secret é', 'a/secret']) {
    const endpoint = url.replace('//', `//ann:${password}@`)
    const { success, message } = await test(endpoint)
    expect(success).toBe(false)
    service.updateConfig({ endpoint })
    await service.stop()
    expect([message, ...log].join('\n')).not.toContain('secret')
  }
})
