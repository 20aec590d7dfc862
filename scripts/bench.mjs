// Measures what users feel, with real sizes:
//   npm run bench                    everything, in a few minutes
//   npm run bench -- board start     only these parts
import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { cpus, loadavg, tmpdir } from 'node:os'
import { join } from 'node:path'
import { setUp } from './setup.mjs'

/** Each exports `measure(folder)`, which gives rows of the table: what, its value, and the aim when there is one. */
const parts = {
  start: () => import('./bench/start.mjs'),
  idle: () => import('./bench/idle.mjs'),
  agents: () => import('./bench/agent-calls.mjs'),
  projects: () => import('./bench/projects.mjs'),
  board: () => import('./bench/board.mjs'),
  diff: () => import('./bench/diff.mjs'),
  usage: () => import('./bench/usage.mjs'),
  terminal: () => import('./bench/terminal.mjs'),
  chat: () => import('./bench/chat.mjs'),
  sessions: () => import('./bench/sessions.mjs'),
}

const chosen = process.argv.length > 2 ? process.argv.slice(2) : Object.keys(parts)
const unknown = chosen.filter((name) => !Object.hasOwn(parts, name))
if (unknown.length > 0) {
  console.error(`There is no part ${unknown.join(', ')}; choose among ${Object.keys(parts).join(', ')}.`)
  process.exit(1)
}

await setUp('packages', 'schema', 'programs', 'main', 'pages')
const folder = mkdtempSync(join(tmpdir(), 'ivra-bench-'))
removeAtTheEnd(folder)

const rows = [['', 'measured', 'aim']]
for (const name of chosen) {
  console.log(`Measuring: ${name} (load ${loadavg()[0].toFixed(1)} on ${cpus().length} processors)`)
  const place = join(folder, name)
  mkdirSync(place)
  try {
    const { measure } = await parts[name]()
    rows.push(...(await measure(place)))
    rmSync(place, { recursive: true, maxRetries: 10 })
  } catch (error) {
    console.error(error)
    process.exitCode = 1
  }
}

const widths = [0, 1].map((column) => Math.max(...rows.map((row) => row[column].length)))
console.log()
for (const [what, value, aim = ''] of rows) {
  console.log(`${what.padEnd(widths[0])}   ${value.padEnd(widths[1])}   ${aim}`.trimEnd())
}

/** Also when this process is interrupted: the folder holds gigabytes, and what runs in it ends a little later. */
function removeAtTheEnd(path) {
  const remove = `process.stdin.resume().on('end', () =>
    require('node:fs').rm(process.argv[1], { recursive: true, force: true, maxRetries: 50 }, () => {}))`
  const remover = spawn(process.execPath, ['-e', remove, path], { stdio: ['pipe', 'ignore', 'ignore'], detached: true })
  remover.unref()
  remover.stdin.unref()
}
