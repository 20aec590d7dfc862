/*
 * Runs the tailer on real files that grow, appear late or are overwritten, and compares the ids it
 * emits. The helper starts a tailer, collects the ids and stops it when the test ends, also after
 * a failure.
 */
import { appendFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { JsonlTailer } from './jsonl-tailer'

const line = (uuid: string, type = 'user') => `${JSON.stringify({ type, uuid })}\n`

function tail(path: string, offset: number) {
  const seen: unknown[] = []
  const tailer = new JsonlTailer(path, offset, ({ uuid }) => seen.push(uuid))
  onTestFinished(() => tailer.stop())
  // Reading happens on timers, so the expectation is repeated until it holds or the time is up.
  return { tailer, seen, sees: (...uuids: string[]) => expect.poll(() => seen, { timeout: 20_000 }).toEqual(uuids) }
}

it('sends each message after the offset once, when its line is complete', async () => {
  const path = join(temporaryFolder(), 's.jsonl')
  const split = Buffer.from(line('é'))
  // "é" is two bytes in UTF-8, and the cut falls between them. Decoding the first half alone would
  // spoil the id.
  const cut = split.indexOf('é') + 1
  writeFileSync(path, `${line('old')}${line('bookkeeping', 'system')}not json\n\n${line('new')}`)
  appendFileSync(path, split.subarray(0, cut))
  const { tailer, seen, sees } = tail(path, line('old').length)
  await sees('new')
  appendFileSync(path, split.subarray(cut))
  // Stopping does one last read, so the completed line has arrived without polling.
  await tailer.stop()
  expect(seen).toEqual(['new', 'é'])
})

it('waits for the file, and reads it from its start again when it was cut', async () => {
  const path = join(temporaryFolder(), 's.jsonl')
  const { sees } = tail(path, 0)
  writeFileSync(path, line('first') + line('second'))
  await sees('first', 'second')
  // The file shrinks from 63 bytes to 31, below the offset reached, which makes the tailer start
  // again from 0.
  writeFileSync(path, line('third'))
  await sees('first', 'second', 'third')
})
