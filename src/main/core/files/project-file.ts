import { lstatSync, mkdirSync, readdirSync, readFileSync, realpathSync, statSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { replaceFile } from './replace-file'

/** The path was left alone; the message names it and says why. */
export class UnsafeProjectPathError extends Error {
  override readonly name = 'UnsafeProjectPathError'

  constructor(path: string, reason: string) {
    super(`${path} ${reason}, so Ivra leaves it alone`)
  }
}

/**
 * The real path of a file or folder in a project or worktree, which need not exist yet. A cloned project can hold symbolic
 * links to anywhere, so this throws when the path leads outside `root` or into `.git` (credentials, hooks), or to
 * something of another kind, such as a device.
 */
export function resolveProjectPath(root: string, path: string, kind: 'file' | 'folder' = 'file'): string {
  const realRoot = realpathSync.native(root)
  const real = realPathOf(resolve(root, path))
  const refuse = (reason: string) => {
    // When a folder above is at fault, its error is thrown instead: one link then gives one message.
    const folder = dirname(path)
    if (!isAbsolute(path) && !/^[./\\]+$/.test(folder)) resolveProjectPath(root, folder, 'folder')
    return new UnsafeProjectPathError(path, reason)
  }
  if (real === undefined) throw refuse('is a broken link')

  const leads = () =>
    lstatSync(resolve(root, path), { throwIfNoEntry: false })?.isSymbolicLink() ? 'is a link that leads' : 'leads'
  const inside = relative(realRoot, real)
  const steps = inside.toLowerCase().split(sep)
  if (isAbsolute(inside) || steps[0] === '..') throw refuse(`${leads()} outside the project`)
  if (steps.includes('.git')) throw refuse(`${leads()} into git's own folder`)

  const found = statSync(real, { throwIfNoEntry: false })
  if (found && !(kind === 'file' ? found.isFile() : found.isDirectory())) {
    throw new UnsafeProjectPathError(path, kind === 'file' ? 'is not a regular file' : 'is not a folder')
  }
  return real
}

/** Undefined when the file does not exist; throws for an unsafe path. */
export function readProjectFile(root: string, path: string): string | undefined {
  return unlessMissing(() => readFileSync(resolveProjectPath(root, path), 'utf8'))
}

/** Creates missing folders and replaces the file atomically; throws for an unsafe path. */
export function writeProjectFile(root: string, path: string, content: string | Buffer): void {
  const real = resolveProjectPath(root, path)
  mkdirSync(dirname(real), { recursive: true })
  replaceFile(real, content)
}

/** The names in a folder, none when it does not exist; throws for an unsafe path. */
export function listProjectFolder(root: string, path: string): string[] {
  return unlessMissing(() => readdirSync(resolveProjectPath(root, path, 'folder'))) ?? []
}

/** Resolves the links in the part of a path that exists. Undefined for a dangling link, a loop or a file on the way. */
function realPathOf(path: string): string | undefined {
  try {
    if (lstatSync(path, { throwIfNoEntry: false })) return realpathSync.native(path)
  } catch (error) {
    if (['ENOENT', 'ELOOP', 'ENOTDIR'].includes(codeOf(error))) return undefined
    throw error
  }
  const parent = dirname(path) === path ? undefined : realPathOf(dirname(path))
  return parent && !statSync(parent, { throwIfNoEntry: false })?.isFile() ? join(parent, basename(path)) : undefined
}

function unlessMissing<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? ''
