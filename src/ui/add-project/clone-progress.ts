/** The slow phases of a clone, each with its range of the total progress in percent. */
const PARTS: [name: string, from: number, to: number][] = [
  ['Receiving objects', 0, 80],
  ['Resolving deltas', 80, 95],
  ['Updating files', 95, 100],
]

/** The progress of a clone in percent, read from the last line that git has printed. */
export function cloneProgress(line: string): number {
  const [, name, percent] = /^(.+?):\s+(\d+)%/.exec(line) ?? []
  const [, from, to] = PARTS.find(([part]) => part === name) ?? ['', 0, 0]
  return from + ((to - from) * Number(percent ?? 0)) / 100
}
