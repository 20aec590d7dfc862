import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'

interface RunningProcess {
  id: number
  commandLine: string
}

/** The processes that were started with this text on their command line. */
export function processesWith(text: string): RunningProcess[] {
  // Many a small Linux has no `ps`, and only Linux has `/proc`.
  const all = process.platform === 'linux' ? readProc() : askPs()
  return all.filter(({ commandLine }) => commandLine.includes(text))
}

function readProc(): RunningProcess[] {
  return readdirSync('/proc').flatMap((name) => {
    if (!/^\d+$/.test(name)) return []
    try {
      return { id: Number(name), commandLine: readFileSync(`/proc/${name}/cmdline`, 'utf8').replaceAll('\0', ' ') }
    } catch {
      return [] // It has just ended.
    }
  })
}

function askPs(): RunningProcess[] {
  const lines = execFileSync('ps', ['-axo', 'pid=,args='], { encoding: 'utf8' }).split('\n')
  return lines.map((line) => ({ id: Number.parseInt(line, 10), commandLine: line.replace(/^ *\d+ /, '') }))
}
