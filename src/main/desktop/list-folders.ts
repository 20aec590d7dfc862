import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'

/** One folder with its subfolders, for the folder dialog. */
interface FolderListing {
  path: string
  parent?: string
  folders: { name: string; path: string }[]
  problem?: string
}

/** Lists a folder as the user has typed it, starting from `before`, which stays when the new one cannot be read. */
export async function listFolders(typed: string, before?: FolderListing): Promise<FolderListing> {
  const path = resolve(before?.path ?? homedir(), typed.replace(/^~(?=$|[\\/])/, homedir))
  try {
    const entries = await readdir(path, { withFileTypes: true })
    const isFolder = await Promise.all(
      entries.map((entry) => entry.isDirectory() || (entry.isSymbolicLink() && leadsToFolder(join(path, entry.name)))),
    )
    const names = entries.filter(({ name }, index) => isFolder[index] && !name.startsWith('.')).map(({ name }) => name)
    const parent = dirname(path)
    return {
      path,
      parent: parent === path ? undefined : parent,
      folders: names
        .toSorted((one, other) => one.localeCompare(other))
        .map((name) => ({ name, path: join(path, name) })),
    }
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

const leadsToFolder = (path: string) =>
  stat(path).then(
    (target) => target.isDirectory(),
    () => false,
  )
