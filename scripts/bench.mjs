// Measures what users feel, with real sizes:
//   npm run bench                    everything, in about a quarter of an hour
//   npm run bench -- board start     only these parts
//   npm run bench -- day --keep      keeps the folder with the logs, transcripts and repositories
import { fork, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { cpus, loadavg, tmpdir } from 'node:os'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { at, setUp } from './setup.mjs'

/** Modules of `bench/`. Each exports `measure(folder)`, which gives rows: what, its value, and the aim if it has one. */
const parts = {
  start: 'start.mjs',
  idle: 'idle.mjs',
  agents: 'agent-calls.mjs',
  projects: 'projects.mjs',
  board: 'board.mjs',
  diff: 'diff.mjs',
  usage: 'usage.mjs',
  terminal: 'terminal.mjs',
  chat: 'chat.mjs',
  sessions: 'sessions.mjs',
  day: 'day.mjs',
}
/** A part that takes longer than this hangs. */
const PART_LIMIT_MINUTES = 20

const { values, positionals } = parseArgs({ options: { keep: { type: 'boolean' } }, allowPositionals: true })
const chosen = positionals.length > 0 ? positionals : Object.keys(parts)
const unknown = chosen.filter((name) => !Object.hasOwn(parts, name))
if (unknown.length > 0) {
  console.error(`There is no part ${unknown.join(', ')}; choose among ${Object.keys(parts).join(', ')}.`)
  process.exit(1)
}

await setUp('packages', 'schema', 'programs', 'main', 'pages')
const folder = mkdtempSync(join(tmpdir(), 'ivra-bench-'))
if (values.keep) console.log(`The files stay in ${folder}`)
else removeAtTheEnd(folder)

const failed = []
for (const name of chosen) {
  console.log(`\nMeasuring: ${name} (load ${loadavg()[0].toFixed(1)} on ${cpus().length} processors)`)
  const place = join(folder, name)
  mkdirSync(place)
  const { rows, code } = await measurePart(parts[name], place)
  if (rows) printTable([['', 'measured', 'aim'], ...rows])
  if (!rows || code) failed.push(name)
  // Files that are still in use are removed at the end.
  if (!values.keep) await rm(place, { recursive: true, maxRetries: 10 }).catch(() => {})
}
if (failed.length > 0) {
  console.error(`\nThese parts failed: ${failed.join(', ')}`)
  process.exitCode = 1
}

/** Runs in a process of its own, so that a crash or a hang costs only this part's figures. It has no rows then. */
async function measurePart(file, place) {
  const part = fork(at('scripts/bench/run-part.mjs'), [file, place])
  const timer = setTimeout(() => {
    console.error(`The part did not finish within ${PART_LIMIT_MINUTES} minutes.`)
    part.kill('SIGKILL')
  }, PART_LIMIT_MINUTES * 60_000)
  let rows
  part.on('message', (message) => (rows = message))
  const [code] = await once(part, 'close')
  clearTimeout(timer)
  return { rows, code }
}

function printTable(rows) {
  const widths = [0, 1].map((column) => Math.max(...rows.map((row) => row[column].length)))
  for (const [what, value, aim] of rows) {
    console.log(`${what.padEnd(widths[0])}   ${value.padEnd(widths[1])}   ${aim ?? ''}`.trimEnd())
  }
}

/** Also when this process is interrupted: the folder holds gigabytes, and what runs in it ends a little later. */
function removeAtTheEnd(path) {
  const remove = `process.stdin.resume().on('end', () =>
    require('node:fs').rm(process.argv[1], { recursive: true, force: true, maxRetries: 50 }, () => {}))`
  const remover = spawn(process.execPath, ['-e', remove, path], { stdio: ['pipe', 'ignore', 'ignore'], detached: true })
  remover.unref()
  remover.stdin.unref()
}
