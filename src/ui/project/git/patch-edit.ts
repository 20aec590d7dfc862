import { NO_NEWLINE_MARKER, startsFileNames } from './diff-lines'

/** A tool call's edit of one file. */
interface EditExtraction {
  filePath: string
  /** Empty for a new file. */
  oldString: string
  /** Empty for a deleted file. */
  newString: string
  /** The edit creates the file. */
  isWrite: boolean
}

/** Reads the first file of a patch tool's input, which is a unified diff or an apply-patch envelope. */
export function extractPatchEdit(input: Record<string, unknown>): EditExtraction | undefined {
  const text = patchTextOfInput(input)
  const edit = text.includes('*** Begin Patch') ? parseApplyPatchEdit(text) : parseUnifiedDiffEdit(text)
  return edit && isText(input.file_path) ? { ...edit, filePath: input.file_path } : edit
}

function patchTextOfInput({ patch, diff, content, patchText }: Record<string, unknown>): string {
  return [patch, diff, content, patchText].find(isText) ?? ''
}

function parseUnifiedDiffEdit(text: string): EditExtraction | undefined {
  const lines = text.split('\n')
  const firstHunk = lines.findIndex((line) => line.startsWith('@@ '))
  const filePath = diffTargetPath(lines)
  if (firstHunk < 0 || !filePath) return undefined

  const nextFile = lines.findIndex(
    (line, index) => index > firstHunk && (line.startsWith('diff ') || startsFileNames(lines, index)),
  )
  const body = lines
    .slice(firstHunk, nextFile < 0 ? undefined : nextFile)
    .filter((line) => !line.startsWith('@@ ') && line !== NO_NEWLINE_MARKER)
  if (body.length === 0) return undefined
  const isWrite = lines.slice(0, firstHunk).some((line) => /^--- (a\/)?\/dev\/null/.test(line))
  return { filePath, oldString: isWrite ? '' : sideWithout('+', body), newString: sideWithout('-', body), isWrite }
}

/** A deleted file is named only on the diff's old side. */
function diffTargetPath(lines: string[]): string {
  const pathAfter = (marker: RegExp) =>
    lines
      .find((line) => marker.test(line))
      ?.replace(marker, '')
      .trim() ?? ''
  const target = pathAfter(/^\+\+\+ (b\/)?/)
  return target === '/dev/null' ? pathAfter(/^--- (a\/)?/) : target
}

const FILE_SECTION = /^\*\*\* (Add|Update|Delete) File: (.*)/

function parseApplyPatchEdit(text: string): EditExtraction | undefined {
  const lines = text.split('\n')
  const [start, end] = lines.flatMap((line, index) => (FILE_SECTION.test(line) ? index : []))
  const [, action, path = ''] = FILE_SECTION.exec(lines[start ?? -1] ?? '') ?? []
  const body = lines.slice(start, end).filter((line) => /^[-+ ]/.test(line))
  const filePath = path.trim()
  if (!filePath || (body.length === 0 && action !== 'Delete')) return undefined
  return {
    filePath,
    oldString: action === 'Add' ? '' : sideWithout('+', body),
    newString: action === 'Delete' ? '' : sideWithout('-', body),
    isWrite: action === 'Add',
  }
}

function sideWithout(marker: '+' | '-', body: string[]): string {
  return body
    .filter((line) => !line.startsWith(marker))
    .map((line) => line.replace(/^[-+ ]/, ''))
    .join('\n')
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}
