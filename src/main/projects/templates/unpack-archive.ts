import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'

/**
 * Unpacks a compressed archive into a folder and leaves out the archive's single top folder. No link in it may lead out
 * of the folder.
 */
export async function unpackArchive(archive: ReadableStream, folder: string): Promise<void> {
  const { extract } = await import('tar')
  const unpack = extract({
    cwd: folder,
    strip: 1,
    // By default tar skips files that it cannot write, without an error.
    strict: true,
    filter: (_path, entry) => !('linkpath' in entry && turnsBack(entry.linkpath ?? '')),
  })
  await pipeline(Readable.fromWeb(archive), unpack)
}

/** "name" can be a link, so "name/.." may lead out of the folder. `extract` refuses all other ways out. */
function turnsBack(path: string): boolean {
  const steps = path.split(/[\\/]/).filter((step) => step !== '' && step !== '.')
  const firstName = steps.findIndex((step) => step !== '..')
  return firstName >= 0 && steps.includes('..', firstName)
}
