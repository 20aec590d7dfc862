import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { withAgent } from './agent.mjs'
import { withProgram } from './program.mjs'

const SETTLE_MS = 15_000
const SHORT_MS = 30_000
/** Long enough for what happens once a minute, such as the board's refresh. */
const LONG_MS = 120_000
/** The unit of the processor times in /proc. */
const TICK_MS = 10

/** Processor use of the main process and all its descendants, with one project's board open and no agent at work. */
export async function measure(folder) {
  const what = 'Processor use of all processes, one idle project'
  if (process.platform !== 'linux') return [[what, 'measured on Linux only']]
  return withProgram(folder, async (program) => {
    await program.openProject(await withAgent(program, folder, ({ projectId }) => projectId))
    program.stopProbe()
    await sleep(SETTLE_MS)
    const before = processorTimes(program.pid)
    const shareUntilNow = (duration) => {
      const after = processorTimes(program.pid)
      const share = (name) => `${((100 * (after[name] - before[name])) / duration).toFixed(2)} %`
      return `${share('all')} (main process ${share('own')})`
    }
    await sleep(SHORT_MS)
    const short = shareUntilNow(SHORT_MS)
    await sleep(LONG_MS - SHORT_MS)
    return [
      [what, short, '1 %'],
      [`… over ${LONG_MS / 1000} seconds in place of ${SHORT_MS / 1000}`, shareUntilNow(LONG_MS), '1 %'],
    ]
  })
}

/** In milliseconds: what a process has used itself, and together with its running and ended descendants. */
function processorTimes(rootId) {
  const processes = readdirSync('/proc').flatMap((name) => (/^\d+$/.test(name) ? readProcess(Number(name)) : []))
  const total = ({ id, own, endedChildren }) =>
    processes.filter(({ parent }) => parent === id).reduce((sum, child) => sum + total(child), own + endedChildren)
  const root = processes.find(({ id }) => id === rootId)
  return { own: root.own, all: total(root) }
}

function readProcess(id) {
  try {
    const stat = readFileSync(`/proc/${id}/stat`, 'utf8')
    // The program's name, in parentheses, may contain spaces.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    const [user, system, childUser, childSystem] = fields.slice(11, 15).map((ticks) => ticks * TICK_MS)
    return { id, parent: Number(fields[1]), own: user + system, endedChildren: childUser + childSystem }
  } catch {
    return [] // It has just ended.
  }
}
