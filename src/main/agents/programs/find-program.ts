import { constants } from 'node:fs'
import { access, lstat, stat } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { readWindowsPath } from '@main/core/environment/windows-path'
import { findTargetOfCmdWrapper } from './cmd-wrapper'

type Machine = Pick<NodeJS.Process, 'platform' | 'env'>

/**
 * The absolute path of a program. On Windows it is also found when it was installed after this application started,
 * and in npm's own folder.
 */
export async function resolveBinary(name: string, machine: Machine): Promise<string> {
  const { platform, env } = machine
  const found =
    (await findOnPath(name, machine)) ??
    (platform === 'win32' ? await findInstalledSince(name, platform, env) : undefined)
  if (found === undefined) throw new Error(`Binary not found: ${name}`)
  return found
}

/** Shown to the user whose agent cannot start. */
export const CLAUDE_CODE_MISSING = 'Claude Code was not found on your PATH. Install it, then restart Ivra.'

export async function resolveClaudeCode(): Promise<string> {
  return resolveBinary('claude', process).catch(() => {
    throw new Error(CLAUDE_CODE_MISSING)
  })
}

/** The program that a terminal started beside this application would run. */
export async function findOnPath(name: string, { platform, env }: Machine): Promise<string | undefined> {
  return firstProgram(placesOnPath(name, platform, env.PATH), platform)
}

/** The command that starts a program at a path. On Windows it may be a script, which only Node can start. */
export function commandOf(path: string, args: string[]): [command: string, args: string[]] {
  return /\.[cm]?js$/i.test(path) ? [process.execPath, [path, ...args]] : [path, args]
}

async function findInstalledSince(
  name: string,
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
): Promise<string | undefined> {
  const places = placesOnPath(name, platform, await readWindowsPath(env))
  if (env.APPDATA) {
    const npmFolder = join(env.APPDATA, 'npm')
    places.push(...['.cmd', '.exe', ''].map((extension) => join(npmFolder, name + extension)))
  }
  return firstProgram(places, platform)
}

/** The possible paths of a program, the best first. The current directory never counts: it may be anybody's project. */
function placesOnPath(name: string, platform: NodeJS.Platform, path = ''): string[] {
  const folders = path.split(platform === 'win32' ? ';' : ':').filter(isAbsolute)
  const within = (extensions: string[]) =>
    folders.flatMap((folder) => extensions.map((extension) => join(folder, name + extension)))
  // On Windows npm puts a shell script without extension beside the wrapper that Windows itself can start.
  return platform === 'win32' ? [...within(['.cmd', '.exe']), ...within(['', '.bat', '.com'])] : within([''])
}

async function firstProgram(places: string[], platform: NodeJS.Platform): Promise<string | undefined> {
  for (const place of places) if (await isProgram(place, platform)) return startable(place)
  return undefined
}

// Programs from the Windows store are links that cannot be followed, so there the link itself counts.

async function isProgram(path: string, platform: NodeJS.Platform): Promise<boolean> {
  try {
    await access(path, constants.X_OK)
    return !(await (platform === 'win32' ? lstat(path) : stat(path))).isDirectory()
  } catch {
    return false
  }
}

function startable(path: string): string {
  return (/\.cmd$/i.test(path) && findTargetOfCmdWrapper(path)) || path
}
