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

/** Keeps the indentation of an existing file, so that a diff shows only the changed entries. */
export function writeJsonFile(root: string, path: string, value: unknown): void {
  const [indentation = 2] = /^[ \t]+(?=")/m.exec(readProjectFile(root, path) ?? '') ?? []
  writeProjectFile(root, path, `${JSON.stringify(value, null, indentation)}\n`)
}

/** A list with the items that it lacks appended. */
export function withAll(list: unknown, items: string[]): unknown[] {
  const own = listOf(list)
  return [...own, ...items.filter((item) => !own.includes(item))]
}
