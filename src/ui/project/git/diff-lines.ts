import { computeInlineSegments, type DiffSegment } from './inline-segments'

export interface DiffLine {
  type: 'added' | 'removed' | 'context'
  /** Without the diff's marker. */
  content: string
  oldLineNo?: number
  newLineNo?: number
  /** Only on a removed and an added line that are paired with each other. */
  segments?: DiffSegment[]
}

export const NO_NEWLINE_MARKER = '\\ No newline at end of file'
const HUNK_HEADER = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/
const FILE_HEADER = /^(diff --|index |Binary files )/

export function parseUnifiedDiff(text: string | undefined): DiffLine[] {
  const source = splitLines(text).filter((line) => line !== NO_NEWLINE_MARKER)
  const lines: DiffLine[] = []
  let removed: DiffLine[] = []
  let added: DiffLine[] = []
  let isInHunk = false
  let oldLineNo = 0
  let newLineNo = 0

  function endRuns() {
    for (const [index, before] of removed.entries()) {
      const after = added[index]
      if (!after) break
      pair(before, after)
    }
    for (const line of removed.concat(added)) lines.push(line)
    removed = []
    added = []
  }

  for (const [index, line] of source.entries()) {
    const hunk = HUNK_HEADER.exec(line)
    if (hunk) {
      endRuns()
      oldLineNo = Number(hunk[1])
      newLineNo = Number(hunk[2])
      isInHunk = true
    } else if (FILE_HEADER.test(line) || startsFileNames(source, index)) {
      endRuns()
      isInHunk = false
    } else if (isInHunk && line.startsWith('+')) {
      added.push({ type: 'added', content: line.slice(1), newLineNo: newLineNo++ })
    } else if (isInHunk && line.startsWith('-')) {
      removed.push({ type: 'removed', content: line.slice(1), oldLineNo: oldLineNo++ })
    } else if (isInHunk) {
      endRuns()
      lines.push({ type: 'context', content: line.replace(/^ /, ''), oldLineNo: oldLineNo++, newLineNo: newLineNo++ })
    }
  }
  endRuns()
  return lines
}

/** Comparing two lines is costly, so it waits until one of them is drawn. */
function pair(before: DiffLine, after: DiffLine): void {
  let compared: ReturnType<typeof computeInlineSegments> | undefined
  const compare = () => (compared ??= computeInlineSegments(before.content, after.content))
  Object.defineProperty(before, 'segments', { enumerable: true, get: () => compare().oldSegments })
  Object.defineProperty(after, 'segments', { enumerable: true, get: () => compare().newSegments })
}

/** The text of a new or untracked file as added lines. */
export function newFileDiffLines(text: string | undefined): DiffLine[] {
  return splitLines(text).map((content, index) => ({ type: 'added', content, newLineNo: index + 1 }))
}

/** A removed SQL comment also begins with "--- ", so only the following lines identify a file header. */
export function startsFileNames(lines: string[], index: number): boolean {
  return ['--- ', '+++ ', '@@ '].every((start, offset) => lines[index + offset]?.startsWith(start))
}

function splitLines(text: string | undefined): string[] {
  const lines = text?.split('\n') ?? []
  if (lines.at(-1) === '') lines.pop()
  return lines
}
