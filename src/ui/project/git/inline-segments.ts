export interface DiffSegment {
  text: string
  changed: boolean
}

/** The comparison costs the product of both lengths, so longer lines count as changed as a whole. */
const INLINE_DIFF_MAX_CHARS = 500

/** Splits both versions of a line into the runs of characters that changed and those that did not. */
export function computeInlineSegments(
  oldLine: string,
  newLine: string,
): { oldSegments: DiffSegment[]; newSegments: DiffSegment[] } {
  if (Math.max(oldLine.length, newLine.length) > INLINE_DIFF_MAX_CHARS) {
    return { oldSegments: [{ text: oldLine, changed: true }], newSegments: [{ text: newLine, changed: true }] }
  }
  // Code points, because a segment that ends inside a surrogate pair draws as a broken character.
  const before = [...oldLine]
  const after = [...newLine]
  const common = longestCommonSubsequence(before, after)
  return { oldSegments: segmentsAgainstCommon(before, common), newSegments: segmentsAgainstCommon(after, common) }
}

function longestCommonSubsequence(a: string[], b: string[]): string[] {
  const width = b.length + 1
  const table = new Uint16Array((a.length + 1) * width)
  const cell = (row: number, column: number) => table[row * width + column] ?? 0
  for (let row = 1; row <= a.length; row++) {
    for (let column = 1; column <= b.length; column++) {
      table[row * width + column] =
        a[row - 1] === b[column - 1]
          ? cell(row - 1, column - 1) + 1
          : Math.max(cell(row - 1, column), cell(row, column - 1))
    }
  }

  const common: string[] = []
  for (let row = a.length, column = b.length; row > 0 && column > 0; ) {
    if (a[row - 1] === b[column - 1]) {
      common.push(a[--row] ?? '')
      column--
    } else if (cell(row - 1, column) > cell(row, column - 1)) row--
    else column--
  }
  return common.reverse()
}

function segmentsAgainstCommon(line: string[], common: string[]): DiffSegment[] {
  const segments: DiffSegment[] = []
  let position = 0
  for (const character of line) {
    const changed = character !== common[position]
    if (!changed) position++
    const last = segments.at(-1)
    if (last?.changed === changed) last.text += character
    else segments.push({ text: character, changed })
  }
  return segments
}
