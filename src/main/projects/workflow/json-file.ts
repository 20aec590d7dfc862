import { existsSync, readFileSync, realpathSync } from 'node:fs'
import { basename } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { replaceFile } from '@main/core/files/replace-file'

export type JsonObject = Record<string, unknown>

/** Nothing when there is no such file. */
export function readJsonFile(path: string): JsonObject | undefined {
  if (!existsSync(path)) return undefined
  try {
    const value: unknown = JSON.parse(readFileSync(path, 'utf8'))
    if (isObject(value)) return value
  } catch (error) {
    throw new Error(`${basename(path)} cannot be read: ${(error as Error).message}`, { cause: error })
  }
  throw new Error(`${basename(path)} cannot be read: it does not hold an object`)
}

/** Changes a file that also belongs to the user. Its layout stays while nothing else changes. */
export function updateJsonFile(path: string, change: (value: JsonObject | undefined) => JsonObject): void {
  const before = readJsonFile(path)
  const after = change(before)
  if (!isDeepStrictEqual(before, after)) writeJsonFile(path, after)
}

/** Where the user has put a link, the file behind it is written. */
export function writeJsonFile(path: string, value: unknown): void {
  replaceFile(existsSync(path) ? realpathSync(path) : path, `${JSON.stringify(value, null, 2)}\n`)
}

export function isObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** What is missing or of another kind counts as empty. */
export const objectOf = (value: unknown): JsonObject => (isObject(value) ? value : {})
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
