import { open, stat } from 'node:fs/promises'
import { posix } from 'node:path'
import { runProgram } from '@main/core/environment/run-program'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { pathExists } from './path-exists'
import { saveDownload } from './save-download'

const MAX_READ_FILE_BYTES = 500_000
const FILE_LIST_CACHE_MS = 30_000
const MAX_FILE_LIST_BYTES = 10 * 1024 * 1024

/** Answers the pages' file requests. */
export function registerFileRequests(endpoint: WindowEndpoint): void {
  endpoint.handle('fs.exists', (_window, path) => reachable(path))
  endpoint.handle('fileExists', (_window, path) => reachable(path))
  endpoint.handle('readFile', (_window, path) => readSmallFile(path))
  endpoint.handle('saveDownload', (_window, fileName, content) => saveDownload(fileName, content))

  const lists = new Map<string, { files: string[]; timestamp: number }>()
  endpoint.handle('fs.listFiles', async (_window, directory) => {
    if (typeof directory !== 'string' || directory === '') return []
    const cached = lists.get(directory)
    if (cached && Date.now() - cached.timestamp < FILE_LIST_CACHE_MS) return cached.files
    try {
      const files = await listRepositoryFiles(directory)
      lists.set(directory, { files, timestamp: Date.now() })
      return files
    } catch {
      return []
    }
  })
}

async function reachable(path: unknown): Promise<boolean> {
  return typeof path === 'string' && path !== '' && pathExists(path)
}

export async function readSmallFile(path: string): Promise<string> {
  // A device such as /dev/zero has no end, and opening a pipe waits for its writer.
  if (!(await stat(path)).isFile()) throw new Error(`Not a regular file: ${path}`)
  const file = await open(path)
  try {
    const { size } = await file.stat()
    if (size > MAX_READ_FILE_BYTES) throw new Error(`File exceeds 500KB size limit (${size} bytes)`)
    const content = await file.readFile()
    // The file may have grown, and some files have no size before they are read.
    if (content.length > MAX_READ_FILE_BYTES) {
      throw new Error(`File exceeds 500KB size limit (${content.length} bytes)`)
    }
    return content.toString('utf8')
  } finally {
    await file.close()
  }
}

/** The files that git tracks or would track, and every directory above them, relative and sorted. */
export async function listRepositoryFiles(directory: string): Promise<string[]> {
  const { stdout, error } = await runProgram({
    program: 'git',
    args: ['-C', directory, 'ls-files', '-z', '--cached', '--others', '--exclude-standard'],
    options: { maxBuffer: MAX_FILE_LIST_BYTES },
  })
  if (error) throw new Error(error.message)
  const files = stdout.split('\0').filter(Boolean)
  const paths = new Set(files)
  for (const file of files) {
    for (let parent = posix.dirname(file); parent !== '.' && !paths.has(parent); parent = posix.dirname(parent)) {
      paths.add(parent)
    }
  }
  return [...paths].sort()
}
