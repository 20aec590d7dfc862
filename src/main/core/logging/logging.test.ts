/*
 * Runs the logging parts against a real temporary folder: callers write through `logger`, its sink
 * is a `LogBuffer`, and the buffer's listeners pass entries on to a `FileAppender`. Failures of a
 * listener end up in the start-up log, which is tested by itself as well. The tests share `folder`
 * and the module-wide sink behind `logger`, so both are put back after each test.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { LogEntry } from '@shared/log-entry'
import { LOG_BUFFER_CAPACITY } from '@shared/log-entry'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { FileAppender } from './file-appender'
import { LogBuffer } from './log-buffer'
import { initLogger, logger } from './logger'
import { BootstrapLogger } from './startup-log'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'logging-'))
})
afterEach(() => {
  // The sink lives in the module and would outlast its test. The test that logs before there is a
  // sink depends on this reset, in whatever order the tests run.
  initLogger(undefined)
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

const entry = (message: string): LogEntry => ({
  timestamp: '2026-04-24T09:30:00.000Z',
  level: 'info',
  category: 'git',
  subcategory: 'fetch',
  message,
})
/**
 * A log file holds one JSON object a line. The last line break leaves an empty string after the
 * split, which `filter(Boolean)` removes before parsing.
 */
const messagesIn = (name: string) =>
  readFileSync(join(folder, name), 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line).message)

it('keeps long data shortened, and hands listeners the whole entry', () => {
  const log = new LogBuffer({ log() {} })
  const whole: unknown[] = []
  log.addListener(({ data }) => whole.push(data))
  // One value for each path through the shortening. The answer is cut at 1000 characters, which
  // leaves 99000 to mention. The list holds no long text, but its JSON has 70,001 characters, more
  // than 4000, so one string replaces the whole list. The last value passes unchanged.
  const data = [{ tool: 'Read', answer: 'x'.repeat(100_000) }, Array(10_000).fill('line'), { small: true }]
  for (const one of data) log.append({ ...entry('answer'), data: one })

  const kept = log.getEntries().map((logged) => logged.data)
  expect(kept).toEqual([{ tool: 'Read', answer: expect.stringContaining('99000 more') }, expect.any(String), data[2]])
  // The shortened list is JSON inside a string, so its quotes are escaped once more here and 4000
  // characters grow to about 5150. With the cut answer the sum stays well below 8000.
  expect(JSON.stringify(kept).length).toBeLessThan(8000)
  expect(whole).toEqual(data)
})

it('records what callers log, except the chatty steps', () => {
  // Without a sink this entry is dropped, not held back for later, so it is absent from the list
  // below.
  logger.error('git', 'fetch', 'before there is a log')
  const log = new LogBuffer({ log() {} })
  initLogger(log)

  logger.info('dispatch', 'plan', 'dropped')
  logger.error('dispatch', 'plan', 'kept', 'a reason')
  // Only `undefined` counts as no data; `null` is a value and must be kept.
  logger.warn('git', 'fetch', 'with data', null)
  logger.error('git', 'fetch', 'bare')
  const failure = new Error('no network')
  logger.error('git', 'fetch', 'with an error', failure)

  const timestamp = expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/)
  const git = { timestamp, level: 'error', category: 'git', subcategory: 'fetch' }
  // The strict comparison also tells a missing key from one set to `undefined`: the bare error
  // must have no `error` key at all.
  expect(log.getEntries()).toStrictEqual([
    { timestamp, level: 'error', category: 'dispatch', subcategory: 'plan', message: 'kept', error: 'a reason' },
    { ...git, level: 'warn', message: 'with data', data: null },
    { ...git, message: 'bare' },
    { ...git, message: 'with an error', error: `no network\n${failure.stack}` },
  ])
})

it('echoes debug entries only when asked to', () => {
  const write = vi.spyOn(process.stdout, 'write').mockReturnValue(true)
  initLogger(new LogBuffer({ log() {} }))
  // The variable is read at every call and compared exactly, so capitals do not switch the echo
  // on.
  vi.stubEnv('IVRA_LOG_LEVEL', 'DEBUG')
  logger.debug('git', 'fetch', 'quiet')
  vi.stubEnv('IVRA_LOG_LEVEL', 'debug')
  logger.debug('git', 'fetch', 'done', { secret: true })
  logger.info('git', 'fetch', 'quiet')
  expect(write.mock.calls).toEqual([['[git/fetch] done\n']])
})

it('keeps the latest entries', () => {
  const log = new LogBuffer({ log() {} })
  // One message more than fits, so exactly the first one, '0', has to go.
  const messages = Array.from({ length: LOG_BUFFER_CAPACITY + 1 }, (_, index) => String(index))
  for (const message of messages) log.append(entry(message))
  expect(log.getEntries().map(({ message }) => message)).toEqual(messages.slice(1))
})

it('goes on when an entry cannot be written, and says so once', () => {
  const startupLog = new BootstrapLogger(folder, '1.0')
  const log = new LogBuffer(startupLog)
  // A plain file stands where the appender expects its folder, so every write fails with EEXIST.
  writeFileSync(join(folder, 'a-file'), '')
  const appender = new FileAppender(join(folder, 'a-file'), { maxFileSizeBytes: 100, maxFiles: 1 })
  const shown: string[] = []
  // The failing listener is added first. Were its error not caught for each listener separately,
  // the second one would get nothing.
  log.addListener((added) => appender.handleEntry(added))
  log.addListener(({ message }) => shown.push(message))

  log.append(entry('a'))
  log.append(entry('b'))

  expect(shown).toEqual(['a', 'b'])
  expect(readFileSync(startupLog.logPath, 'utf8').match(/LOGGING: .*EEXIST/g)).toHaveLength(1)
})

it('puts full log files aside and keeps the newest', () => {
  // Messages of one letter all give lines of equal length, so with the line break counted, exactly
  // two entries fill a file.
  const limits = { maxFileSizeBytes: 2 * (JSON.stringify(entry('a')).length + 1), maxFiles: 2 }
  writeFileSync(join(folder, 'startup.log'), '')
  writeFileSync(join(folder, '1700000000.log'), '')
  new FileAppender(folder, limits).handleEntry(entry('a'))

  // A later run continues the live file. All of this happens within a second or two.
  const appender = new FileAppender(folder, limits)
  // 'b' joins 'a' in the live file. The pairs a-b, c-d and e-f are put aside in turn and 'g' stays
  // live. With two files allowed, a-b and the old numbered file are deleted.
  for (const message of ['b', 'c', 'd', 'e', 'f', 'g']) appender.handleEntry(entry(message))

  const putAside = readdirSync(folder).filter((name) => /^\d/.test(name))
  // Sorted by content, so the check does not depend on how the files put aside are named.
  expect(putAside.map(messagesIn).sort()).toEqual([
    ['c', 'd'],
    ['e', 'f'],
  ])
  expect(messagesIn('current.log')).toEqual(['g'])
  expect(existsSync(join(folder, 'startup.log'))).toBe(true)

  // With no files allowed, the next entry leaves not even the live file behind, while the start-up
  // log is still untouched.
  appender.configure({ ...limits, maxFiles: 0 })
  appender.handleEntry(entry('h'))
  expect(readdirSync(folder)).toEqual(['startup.log'])
})

it('makes the log folder again when it is removed', () => {
  const appender = new FileAppender(join(folder, 'logs'), { maxFileSizeBytes: 1000, maxFiles: 1 })
  appender.handleEntry(entry('a'))
  rmSync(join(folder, 'logs'), { recursive: true })
  appender.handleEntry(entry('b'))
  expect(messagesIn('logs/current.log')).toEqual(['b'])
})

it('keeps the start-up log of the run before', () => {
  const dataDir = join(folder, 'new', 'data')
  // Three runs in a row: the third one's log is current, the second's is the previous one, and the
  // first's has been overwritten by the renaming.
  for (const version of ['1', '2', '3']) new BootstrapLogger(dataDir, version).log('WINDOW: shown')

  const read = (name: string) => readFileSync(join(dataDir, 'logs', name), 'utf8')
  // An ISO time in UTC has 24 characters, hence the count in the pattern.
  expect(read('startup.log')).toMatch(/^\[\S{24}\] App starting v3\n\[\S{24}\] WINDOW: shown\n$/)
  expect(read('startup-previous.log')).toContain('v2')
  // The data folder is created only as a parent of `logs`, so this shows that the mode reaches the
  // parents too. Windows has no such permission bits.
  if (process.platform !== 'win32') expect(statSync(dataDir).mode & 0o777).toBe(0o700)
})

it('never fails at the start-up log once it exists', () => {
  const log = new BootstrapLogger(folder, '1')
  rmSync(log.logPath)
  // Appending to a folder fails for any user, even one whom file permissions would not stop.
  mkdirSync(log.logPath)
  expect(() => log.log('lost')).not.toThrow()
})
