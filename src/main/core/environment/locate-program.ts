import { constants } from 'node:fs'
import { access, lstat, stat } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'

/**
 * The path of a program that is started by its name. Left to the system, the name could mean a file of the folder that the
 * program is to work in, which is anybody's project: Windows looks there first, and PATH may have relative entries.
 */
export async function locateProgram(
  name: string,
  env: NodeJS.ProcessEnv,
  platform = process.platform,
): Promise<string> {
  if (/[\\/]/.test(name)) return name
  const isWindows = platform === 'win32'
  // Without a shell, Windows starts no other kinds of files.
  const names = isWindows && !/\.(exe|com)$/i.test(name) ? [`${name}.com`, `${name}.exe`] : [name]
  const path = env.PATH ?? env.Path ?? ''
  for (const folder of path.split(isWindows ? ';' : ':').filter(isAbsolute)) {
    for (const each of names) if (await isProgram(join(folder, each), platform)) return join(folder, each)
  }
  throw Object.assign(new Error(`spawn ${name} ENOENT`), { code: 'ENOENT' })
}

export async function isProgram(path: string, platform: NodeJS.Platform): Promise<boolean> {
  try {
    await access(path, constants.X_OK)
    // Programs from the Windows store are links that cannot be followed, so there the link itself counts.
    return !(await (platform === 'win32' ? lstat(path) : stat(path))).isDirectory()
  } catch {
    return false
  }
}
