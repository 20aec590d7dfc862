export const EDIT_PREVIEW_LINES = 8
const CAT_N_MARKER = "Here's the result of running `cat -n`"

/** Consecutive lines of a file. */
export interface Excerpt {
  /** Counted from 1. */
  startLine: number
  lines: string[]
}

/** The numbered lines that an Edit result quotes, if it does. */
export function parseCatNExcerpt(result: string | undefined): Excerpt | undefined {
  const marker = result?.indexOf(CAT_N_MARKER) ?? -1
  if (!result || marker < 0) return undefined
  const lineEnd = result.indexOf('\n', marker)
  const quoted = lineEnd < 0 ? '' : result.slice(lineEnd + 1)
  return quoted.includes('\r') ? undefined : parseReadExcerpt(quoted)
}

/** The first run of numbered lines. Claude Code puts a tab after the number, OpenCode a colon. */
export function parseReadExcerpt(result: string | undefined): Excerpt | undefined {
  let excerpt: Excerpt | undefined
  for (const line of result?.split('\n') ?? []) {
    const [, number, text = ''] = /^\s*(\d+)(?:\t|: )(.*)$/.exec(line) ?? []
    if (number) {
      excerpt ??= { startLine: Number(number), lines: [] }
      excerpt.lines.push(text)
    } else if (excerpt) break
  }
  return excerpt
}

/** At most `window` lines, centred on the first occurrence of `searched`. */
export function excerptAroundText(text: string, searched: string, window: number): Excerpt | undefined {
  const position = searched ? text.indexOf(searched) : -1
  if (position < 0) return undefined
  const first = text.slice(0, position).split('\n').length - 1
  const centre = first + Math.floor((searched.split('\n').length - 1) / 2)
  const lines = linesWithoutFinalBreak(text)
  const size = Math.min(window, lines.length)
  const start = Math.max(0, Math.min(centre - Math.floor((size - 1) / 2), lines.length - size))
  return { startLine: start + 1, lines: lines.slice(start, start + size) }
}

/** Finds `searched` in `lines`. Of several places, the one nearest to the middle counts. `end` is exclusive. */
export function findClosestLineRun(lines: string[], searched: string[]): { start: number; end: number } | undefined {
  if (searched.length === 0) return undefined
  const distance = (start: number) => Math.abs(start + (searched.length - 1) / 2 - Math.floor(lines.length / 2))
  const [start] = [...lines.keys()]
    .filter((at) => searched.every((line, offset) => lines[at + offset] === line))
    .sort((a, b) => distance(a) - distance(b))
  return start === undefined ? undefined : { start, end: start + searched.length }
}

/** An empty text has no lines. */
export const linesOf = (text: string) => (text ? text.split('\n') : [])

export function linesWithoutFinalBreak(text: string): string[] {
  const lines = text.split('\n')
  return lines.at(-1) === '' ? lines.slice(0, -1) : lines
}
