// Measures what users feel, with real sizes:
//   npm run bench                    everything, in a few minutes
//   npm run bench -- board start     only these parts
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { cpus, loadavg, tmpdir } from 'node:os'
import { join } from 'node:path'
import { setUp } from './setup.mjs'

/** Each exports `measure(folder)`, which gives rows of the table: what, its value, and the aim when there is one. */
const parts = {
  start: () => import('./bench/start.mjs'),
  agents: () => import('./bench/agent-calls.mjs'),
  projects: () => import('./bench/projects.mjs'),
  board: () => import('./bench/board.mjs'),
}

const chosen = process.argv.length > 2 ? process.argv.slice(2) : Object.keys(parts)
const unknown = chosen.filter((name) => !Object.hasOwn(parts, name))
if (unknown.length > 0) {
  console.error(`There is no part ${unknown.join(', ')}; choose among ${Object.keys(parts).join(', ')}.`)
  process.exit(1)
}

await setUp('packages', 'schema', 'programs', 'main', 'pages')
const folder = mkdtempSync(join(tmpdir(), 'ivra-bench-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }))
// It holds several gigabytes, which nobody would look for.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1))

const rows = [['', 'measured', 'aim']]
for (const name of chosen) {
  console.log(`Measuring: ${name} (load ${loadavg()[0].toFixed(1)} on ${cpus().length} processors)`)
  const place = join(folder, name)
  mkdirSync(place)
  try {
    const { measure } = await parts[name]()
    rows.push(...(await measure(place)))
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
