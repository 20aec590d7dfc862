import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { SettingsService } from '@shared/schema/havrindel/v1/settings_pb'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { type ModelBlock, slowly, stallAfter, startModelServer, type Usage } from './builders/model-server'
import { createPlaceWithProjects } from './builders/open-projects'
import { type MetricPoint, startCollector } from './builders/otlp-collector'
import { callFromPage } from './builders/page-calls'
import { processesWith } from './builders/processes'
import { installClaudeCode, startProgram } from './builders/program'
import { readWorkbook } from './builders/workbook'

/** One model's entry in Claude Code's own account. */
interface ModelUsage {
  inputTokens: number
  outputTokens: number
  cacheCreationInputTokens: number
  cacheReadInputTokens: number
  costUSD: number
}

type Account = Record<string, ModelUsage>

let responses = 0
/** Every response has other counts, large enough for a wrong price to show in the cents. */
function respond(...blocks: ModelBlock[]) {
  const n = ++responses
  const usage = {
    input: 1001 * n,
    output: 3007 * n,
    cacheWrite5m: 5003 + n,
    cacheWrite1h: 9011 + n,
    cacheRead: 10_009 * n,
  }
  return { blocks, usage }
}

/** Opens a project whose metrics are collected, and types a task that is yet to be sent. */
async function startWithTask(modelUrl: string) {
  const collector = await startCollector()
  const place = await createPlaceWithProjects(['shop'])
  await installClaudeCode(place, modelUrl)

  const first = await startProgram(place)
  const firstPage = await first.window('/repository/shop')
  await setUpMetrics(firstPage, collector.url)
  await firstPage.getByRole('textbox', { name: 'Task' }).fill('Look around')
  return { collector, place, first, firstPage }
}

/** With a web search, a sub-agent, an interrupted answer, a compaction and a restart. */
it("matches Claude Code's own account in the metrics, the usage view, the session page and the spreadsheet", async () => {
  const listFiles = { tool: 'Bash', input: { command: 'ls' } }
  const model = await startModelServer(function* ({ prompt }) {
    if (prompt.includes('Perform a web search')) {
      const { blocks, usage } = respond('Sunny')
      return { blocks, usage: { ...usage, webSearches: 3 } }
    }
    if (prompt === 'Explain it') return respond(stallAfter('Well, '.repeat(5000)))
    if (prompt.includes('Respond with TEXT ONLY')) return respond('<summary>A look around.</summary>')
    if (prompt === 'Go on') return respond('Going on.')
    if (prompt.includes('Survey the files')) {
      yield respond({ thinking: slowly('Where to begin', 100) }, slowly('Listing them now', 100), listFiles)
      return respond({ thinking: slowly('That is all', 100) }, slowly('One file only', 100))
    }
    yield respond({ thinking: slowly('First a look', 100) }, listFiles, slowly('Looking around here', 100))
    const task = { description: 'Survey', prompt: 'Survey the files', subagent_type: 'general-purpose', model: 'haiku' }
    yield respond({ tool: 'WebSearch', input: { query: 'Weather' } })
    yield respond('Delegating', { tool: 'Agent', input: { ...task, run_in_background: false } })
    return respond({ thinking: 'Done' }, 'All surveyed.')
  })
  const { collector, place, first, firstPage } = await startWithTask(model.url)
  await nextAccount(firstPage, () => firstPage.keyboard.press('Enter'))
  const composer = firstPage.getByRole('textbox', { name: 'Message' })
  await nextAccount(firstPage, async () => {
    await composer.fill('Explain it')
    await composer.press('Enter')
    await firstPage.getByText('Well, Well, ').waitFor()
    await composer.press('Escape')
  })
  const firstAccount = await nextAccount(firstPage, async () => {
    await composer.fill('/compact')
    await composer.press('Enter')
  })
  // Quitting at once leaves the counting to the last ingest and the last push.
  first.program.kill('SIGINT')
  await first.exited
  expectPushed(collector.exports.splice(0).at(-1), firstAccount)

  const second = await startProgram(place)
  const page = await second.window('/repository/shop')
  await page.locator('[data-nav-key^="tab:"]', { hasText: 'Look around' }).click()
  await page.getByRole('textbox', { name: 'Message' }).fill('Go on')
  const account = await nextAccount(page, () => page.keyboard.press('Enter'))

  const sum = (field: keyof ModelUsage) => Object.values(account).reduce((total, usage) => total + usage[field], 0)
  const tokens = [sum('inputTokens'), sum('outputTokens'), sum('cacheCreationInputTokens'), sum('cacheReadInputTokens')]
  const exactTokens = tokens.map((count) => count.toLocaleString('en-US'))
  const dollars = `$${sum('costUSD').toFixed(2)}`
  expect(Object.keys(account)).toHaveLength(2)

  // The panel has the records read again.
  await page.locator('header').getByRole('button', { name: 'Usage' }).click()
  await page.getByRole('complementary', { name: 'Preview' }).locator('tfoot').getByText(dollars).waitFor()
  await page.locator('[data-nav-key=usage]').click()
  const row = page.getByRole('table', { name: 'Usage by issue' }).locator('tbody tr')
  await row.getByText(dollars).waitFor()
  await page
    .getByRole('region', { name: /^Daily Cost/ })
    .getByText(dollars)
    .waitFor()
  const titles = await row.locator('td[title]').evaluateAll((cells) => cells.map((cell) => cell.getAttribute('title')))
  expect(titles.slice(1)).toEqual(exactTokens)

  await page.getByRole('button', { name: 'Download Excel' }).click()
  const savedAs = await page.getByText(/Downloads.ivra-usage-[\d-]{10}-to-[\d-]{10}\.xlsx$/).innerText()
  const [headers, ...sessions] = readWorkbook(readFileSync(savedAs))
  expect(headers?.slice(3, 5)).toEqual(['Est. Cost', 'Input Tokens'])
  expect(sessions.map((cells) => cells.slice(3, 8))).toEqual([[expect.closeTo(sum('costUSD'), 3), ...tokens]])

  await row.click()
  await page.getByRole('button', { name: /claude-haiku/ }).click()
  const requests = page.getByRole('table', { name: 'Requests' })
  await requests.locator('tfoot').getByText(dollars).waitFor()
  const breakdown = page.getByRole('region', { name: 'Token Breakdown' }).locator('div[title]')
  const [input, output, cacheWrite, cacheRead] = exactTokens
  expect(await breakdown.evaluateAll((bars) => bars.map((bar) => bar.getAttribute('title')))).toEqual([
    cacheRead,
    cacheWrite,
    input,
    output,
  ])
  await page.getByRole('img', { name: 'Tokens and cache hit rate of each request' }).waitFor()
  await requests.getByRole('button', { name: 'Requests of Survey' }).waitFor()
  await requests.getByText('Other requests, Opus').waitFor()
  await requests.getByRole('button', { name: 'Request 4' }).click()
  await requests.getByRole('region', { name: 'Assistant Output' }).getByText('All surveyed.').waitFor()

  second.program.kill('SIGINT')
  await second.exited
  expectPushed(collector.exports.at(-1), account)
}, 180_000)

it.each(['quit', 'power loss'])(
  'counts every response of an agent after a %s at an open question',
  async (end) => {
    const options = ['Red', 'Blue'].map((label) => ({ label, description: label }))
    const question = { question: 'Which colour?', header: 'Colour', multiSelect: false, options }
    const model = await startModelServer(function* ({ prompt }) {
      if (prompt === 'Look around') {
        yield respond({ tool: 'Bash', input: { command: 'ls' } })
        yield respond({ tool: 'AskUserQuestion', input: { questions: [question] } })
      }
      return respond('Done.')
    })
    const { collector, place, first, firstPage } = await startWithTask(model.url)
    await firstPage.keyboard.press('Enter')
    await firstPage.getByText('Which colour?').first().waitFor()
    if (end === 'power loss') {
      // Claude Code would outlive a kill of the program alone, and end in order.
      for (const { id } of processesWith(join(place.home, 'bin', 'claude'))) process.kill(id, 'SIGKILL')
    }
    first.program.kill(end === 'quit' ? 'SIGINT' : 'SIGKILL')
    await first.exited

    const second = await startProgram(place)
    const page = await second.window('/repository/shop')
    await page.locator('[data-nav-key^="tab:"]', { hasText: 'Look around' }).click()
    await page.getByTestId('chat-messages').getByText('Done.').waitFor()
    await page.getByRole('textbox', { name: 'Message' }).fill('Go on')
    await nextAccount(page, () => page.keyboard.press('Enter'))
    second.program.kill('SIGINT')
    await second.exited
    const pushed = pushedUsageOf(collector.exports.at(-1)?.points ?? [], 'claude-opus-5-6')
    const sum = (count: (usage: Usage) => number) => model.served.reduce((total, usage) => total + count(usage), 0)
    expect(pushed.output).toBe(sum(({ output }) => output))
    // Per million tokens.
    const price = (usage: Usage) =>
      4 * usage.input + 20 * usage.output + 5 * usage.cacheWrite5m + 8 * usage.cacheWrite1h + 0.2 * usage.cacheRead
    expect(pushed.cost).toBeCloseTo(sum(price) / 1e6, 6)
  },
  120_000,
)

async function setUpMetrics(page: Page, otlpEndpoint: string): Promise<void> {
  const { setCredential, testConnection } = CredentialService.method
  await callFromPage(page, SettingsService.method.updateSettings, { otlpEndpoint, otlpPushIntervalSeconds: 300 })
  await callFromPage(page, setCredential, { provider: 'otlp', credential: { token: 'Bearer otlp' } })
  expect(await callFromPage(page, testConnection, { provider: 'otlp' })).toMatchObject({ message: '200 OK' })
}

/** Resolves to the account in the next result of an agent, by model. */
async function nextAccount(page: Page, act: () => Promise<void>): Promise<Account> {
  const account = page.evaluate<Account>(`new Promise((resolve) =>
    WindowBridge.sdk.onMessage((batch) => {
      for (const { message } of batch.messages ?? [batch]) if (message.type === 'result') resolve(message.modelUsage)
    }))`)
  await act()
  return account
}

function expectPushed(pushed: { points: MetricPoint[]; authorization?: string } | undefined, account: Account): void {
  expect(pushed?.authorization).toBe('Bearer otlp')
  for (const [name, usage] of Object.entries(account)) {
    expect(pushedUsageOf(pushed?.points ?? [], name)).toEqual({
      input: usage.inputTokens,
      output: usage.outputTokens,
      cache_write: usage.cacheCreationInputTokens,
      cache_read: usage.cacheReadInputTokens,
      cost: expect.closeTo(usage.costUSD, 6),
    })
  }
}

function pushedUsageOf(points: MetricPoint[], model: string) {
  const wanted = points.filter(({ name, attributes }) => name.endsWith('.usage') && attributes['ivra.model'] === model)
  return Object.fromEntries(wanted.map(({ value, attributes }) => [attributes.token_type ?? 'cost', value]))
}
