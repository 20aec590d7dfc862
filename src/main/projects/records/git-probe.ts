import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { git } from '@main/core/git/git'

/** Whether git works in a directory. */
export async function isGitRepository(directory: string): Promise<boolean> {
  // Starting a process holds the thread up for milliseconds, and a list may hold many projects.
  if (await hasPlainGitFolder(directory)) return true
  return git(directory, ['rev-parse', '--git-dir']).then(
    () => true,
    () => false,
  )
}

/** Looks for the files by which git recognises a repository. In doubt it answers no, and git itself is asked. */
async function hasPlainGitFolder(directory: string): Promise<boolean> {
  const folder = join(directory, '.git')
  try {
    const [{ uid }, head, objects, refs] = await Promise.all([
      stat(folder),
      readFile(join(folder, 'HEAD'), 'utf8'),
      stat(join(folder, 'objects')),
      stat(join(folder, 'refs')),
    ])
    // git refuses to work in other users' repositories, unless it is told that they are safe.
    const isOwn = process.getuid === undefined || uid === process.getuid()
    return isOwn && /^(ref: refs\/|[0-9a-f]{40})/.test(head) && objects.isDirectory() && refs.isDirectory()
  } catch {
    return false
  }
}
