import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

/** One folder with its subfolders, for the folder dialog. */
interface FolderListing {
  path: string
  parent?: string
  folders: { name: string; path: string }[]
  problem?: string
}

/** A mapped drive whose server is away keeps its callers waiting. */
const DRIVE_LIMIT_MS = 500
/** Asked again before they answer, such drives would soon occupy all threads that Node.js has for files. */
const unanswered = new Map<string, Promise<boolean>>()

/** Lists a folder as the user has typed it, starting from `before`, which stays when the new one cannot be read. */
export async function listFolders(
  typed: string,
  before?: FolderListing,
  findDrives = listDrives,
): Promise<FolderListing> {
  // Windows copies a path with quotation marks.
  const plain = typed.replace(/^"(.+)"$/, '$1').replace(/^~(?=$|[\\/])/, homedir)
  const path = resolve(before?.path ?? homedir(), plain)
  try {
    const entries = await readdir(path, { withFileTypes: true })
    const isFolder = await Promise.all(
      entries.map((entry) => entry.isDirectory() || (entry.isSymbolicLink() && leadsToFolder(join(path, entry.name)))),
    )
    const names = entries.filter(({ name }, index) => isFolder[index] && !name.startsWith('.')).map(({ name }) => name)
    const folders = names
      .toSorted((one, other) => one.localeCompare(other))
      .map((name) => ({ name, path: join(path, name) }))
    const parent = dirname(path)
    if (parent !== path) return { path, parent, folders }
    const otherDrives = (await findDrives()).filter((drive) => drive !== path)
    return { path, folders: [...otherDrives.map((drive) => ({ name: drive, path: drive })), ...folders] }
  } catch (error) {
    const isForbidden = ['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')
    const problem = isForbidden ? `You have no right to read ${path}.` : `There is no folder ${path}.`
    return { ...(before ?? { path: homedir(), folders: [] }), problem }
  }
}

/** Makes a folder inside the listed one, and lists the new one. */
export async function createFolder(name: string, inside: FolderListing): Promise<FolderListing> {
  if (/[\\/]|^\.{0,2}$/.test(name)) return { ...inside, problem: 'Give the folder a name without slashes.' }
  try {
    await mkdir(join(inside.path, name))
  } catch (error) {
    const exists = (error as NodeJS.ErrnoException).code === 'EEXIST'
    return { ...inside, problem: exists ? `"${name}" exists already.` : `No folder can be made in ${inside.path}.` }
  }
  return listFolders(join(inside.path, name), inside)
}

/** The roots of all drives. Only Windows has several, and no folder above them. */
export async function listDrives(platform = process.platform, exists = leadsToFolder): Promise<string[]> {
  if (platform !== 'win32') return []
  const roots = Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', (letter) => `${letter}:\\`)
  const found = await Promise.all(
    roots.map((root) => {
      const answer = unanswered.get(root) ?? exists(root).finally(() => unanswered.delete(root))
      unanswered.set(root, answer)
      return Promise.race([answer, sleep(DRIVE_LIMIT_MS, false)])
    }),
  )
  return roots.filter((_, index) => found[index])
}

const leadsToFolder = (path: string) =>
  stat(path).then(
    (target) => target.isDirectory(),
    () => false,
  )
