import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { assertWithinRoot } from '@main/core/validation/call-arguments'

/**
 * The path of a file in a folder. Names come from prompts in cloned projects, so one that leaves the folder through ".."
 * or a link counts as missing. Otherwise any of the user's files could be read into a prompt.
 */
export function fileInside(folder: string, name: string): string | undefined {
  const path = join(folder, name)
  try {
    assertWithinRoot(path, folder)
    return statSync(path).isFile() ? path : undefined
  } catch {
    return undefined
  }
}

export function readFileInside(folder: string, name: string): string | undefined {
  const path = fileInside(folder, name)
  return path === undefined ? undefined : readFileSync(path, 'utf8')
}
