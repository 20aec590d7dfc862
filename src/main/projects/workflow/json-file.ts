import { isDeepStrictEqual } from 'node:util'
import { readProjectFile, writeProjectFile } from '@main/core/files/project-file'
import { isObject, type JsonObject, listOf } from '@shared/json-object'

/** Undefined when the file does not exist. */
export function readJsonFile(root: string, path: string): JsonObject | undefined {
  const text = readProjectFile(root, path)
  if (text === undefined) return undefined
  try {
    const value: unknown = JSON.parse(text)
    if (isObject(value)) return value
  } catch (error) {
    throw new Error(`${path} cannot be read: ${(error as Error).message}`, { cause: error })
  }
  throw new Error(`${path} cannot be read: it does not hold an object`)
}

/** Edits a file that the user edits too. It is rewritten only when its content changes, which keeps its formatting. */
export function updateJsonFile(
  root: string,
  path: string,
  change: (value: JsonObject | undefined) => JsonObject,
): void {
  const before = readJsonFile(root, path)
  const after = change(before)
  if (!isDeepStrictEqual(before, after)) writeJsonFile(root, path, after)
}

/**
 * Writes a file so that a project's formatter accepts it: a new one gets the project's indentation, and short lists stand on
 * one line. An existing file keeps its layout, so that a diff shows only the changed entries.
 */
export function writeJsonFile(root: string, path: string, value: unknown): void {
  const before = readProjectFile(root, path)?.replaceAll('\r\n', '\n')
  const [indentation = 2] = INDENTATION.exec(before ?? '') ?? readIndentation(root) ?? []
  writeProjectFile(root, path, `${withShortLists(JSON.stringify(value, null, indentation), before)}\n`)
}

const INDENTATION = /^[ \t]+(?=")/m

/** `package.json` comes last, since many projects indent it in another way than the rest. */
function readIndentation(root: string): string[] | undefined {
  for (const path of ['tsconfig.json', 'package.json']) {
    try {
      const found = INDENTATION.exec(readProjectFile(root, path) ?? '')
      if (found) return found
    } catch {} // A link that leads out of the project.
  }
}

/** A list of plain values on several lines, as `JSON.stringify` writes it. */
const LIST = /^.*\[\n(?:[ \t]*(?:"(?:[^"\\]|\\.)*"|[\w.+-]+),?\n)+[ \t]*\],?$/gm

function withShortLists(text: string, before = ''): string {
  const join = (list: string) => list.replace(/(?<=\[)\n\s*|\n\s*(?=\])/g, '').replace(/\n\s*/g, ' ')
  const isShort = (line: string) => line.replaceAll('\t', '  ').length <= 80
  // With one new entry, a list that the user keeps on several lines would otherwise become a single changed line.
  const keepsLines = before.match(LIST)?.some((list) => isShort(join(list)))
  // Without the comma, which a line gets when a new entry follows it.
  const linesBefore = new Set(before.split(/,?\n/))
  return text.replace(LIST, (list) => {
    const line = join(list)
    return linesBefore.has(line.replace(/,$/, '')) || (!keepsLines && isShort(line)) ? line : list
  })
}

/** A list with the items that it lacks appended. */
export function withAll(list: unknown, items: string[]): unknown[] {
  const own = listOf(list)
  return [...own, ...items.filter((item) => !own.includes(item))]
}
