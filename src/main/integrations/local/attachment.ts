import { rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { resolveProjectPath, writeProjectFile } from '@main/core/files/project-file'

const FOLDER = '.ivra/research/diagrams'

/** Writes an issue's attachment below a working directory and returns its relative path. */
export async function writeAttachment(directory: string, fileName: string, data: Uint8Array): Promise<string> {
  const name = basename(fileName.replaceAll('\\', '/'))
  if (['', '.', '..'].includes(name)) throw new Error(`Not a file name: "${fileName}"`)
  // A link of that name is replaced, not followed.
  await rm(join(resolveProjectPath(directory, FOLDER, 'folder'), name), { force: true })
  writeProjectFile(directory, `${FOLDER}/${name}`, Buffer.from(data))
  return `${FOLDER}/${name}`
}
