import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '@main/core/files/replace-file'
import { logger } from '@main/core/logging/logger'

/**
 * A copy of the last valid workflow file of a project, for while a branch without the file is checked out. It is in git's
 * folder, so that it moves and ends with the repository.
 */
const pathOf = (directory: string) => join(directory, '.git', 'ivra-workflow.json')

/** Undefined for a project whose workflow was never read. */
export function readKnownWorkflow(directory: string): string | undefined {
  try {
    return readFileSync(pathOf(directory), 'utf8')
  } catch {
    return undefined
  }
}

export function storeKnownWorkflow(directory: string, text: string): void {
  try {
    replaceFile(pathOf(directory), text)
  } catch (error) {
    logger.warn('workflow', 'storeKnownWorkflow', `The workflow of ${directory} could not be copied`, `${error}`)
  }
}

export function forgetKnownWorkflow(directory: string): void {
  rmSync(pathOf(directory), { force: true })
}
