import { mkdir, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { assertWithinRoot } from '@main/core/validation/call-arguments'

const FOLDER = '.ivra/research/diagrams'

/** Keeps a file for an issue in a working directory, and gives its path in there. */
export async function writeAttachment(directory: string, fileName: string, data: Uint8Array): Promise<string> {
  const name = basename(fileName.replaceAll('\\', '/'))
  if (['', '.', '..'].includes(name)) throw new Error(`Not a file name: "${fileName}"`)
  const folder = join(directory, FOLDER)
  await mkdir(folder, { recursive: true })
  // An agent in a sandbox could have put links here that lead out of the sandbox.
  assertWithinRoot(folder, directory)
  await rm(join(folder, name), { force: true })
  await writeFile(join(folder, name), data, { flag: 'wx' })
  return `${FOLDER}/${name}`
}
