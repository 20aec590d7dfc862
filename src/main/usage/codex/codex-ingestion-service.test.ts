import { appendFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createProject } from '../../../../test/builders/project'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { CodexCostIngestionService } from './codex-ingestion-service'

const totals = (second: number, total_tokens: number) => ({
  type: 'event_msg',
  timestamp: `2026-01-01T00:00:0${second}.000Z`,
  payload: { type: 'token_count', info: { total_token_usage: { input_tokens: total_tokens - 1, total_tokens } } },
})

it("follows a tab's thread as it grows, and ingests other threads at the end", async () => {
  const { id: projectId, connection, createTab } = await createProject()
  for (const sessionId of ['', 'mine']) {
    const { id } = await createTab(`Tab ${sessionId}`, 'worker')
    connection.run("UPDATE repository_window_tab SET runtime = 'codex', session_id = ? WHERE id = ?", sessionId, id)
  }
  const root = temporaryFolder()
  const day = join(root, '2026/01/01')
  mkdirSync(day, { recursive: true })
  const write = (name: string, ...lines: object[]) =>
    appendFileSync(join(day, name), lines.map((line) => `${JSON.stringify(line)}\n`).join(''))
  write('rollout-foreign.jsonl', totals(1, 7))
  write('rollout-mine.jsonl', { type: 'session_meta', payload: { id: 'renamed', model_provider: 'openai' } })

  const ingested: string[] = []
  const service = new CodexCostIngestionService(connection, (time) => ingested.push(time), root)
  onTestFinished(() => service.stop())
  await service.start()
  service.register('mine')
  const noUsageYet = { type: 'event_msg', payload: { type: 'token_count', info: null } }
  // A repeated total adds no request, and a lower one is the base of the next.
  write('rollout-mine.jsonl', totals(1, 100), noUsageYet, totals(2, 100), totals(3, 40), totals(5, 50))
  await expect.poll(() => ingested, { timeout: 10_000 }).toEqual(['2026-01-01T00:00:05.000Z'])
  await service.stop()

  const rows = (sql: string) => connection.prepare(sql).raw().all()
  expect(
    rows('SELECT thread_id, repository_window_id, model, total_tokens, duration_seconds FROM codex_session ORDER BY 1'),
  ).toEqual([
    ['foreign', '', '', 7, 0],
    ['mine', projectId, 'gpt-5.4', 110, 4],
  ])
  expect(rows("SELECT message_id, input_tokens FROM codex_request WHERE thread_id = 'mine'")).toEqual([
    ['turn-1', 99],
    ['turn-2', 10],
  ])
})
