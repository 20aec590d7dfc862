import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** Throws for a malformed flag: ignoring it would open the user's real data. */
export function parseDataDirFlag(argv: string[]): string | undefined {
  const flag = argv.findIndex((argument) => /^--data-dir(=|$)/.test(argument))
  if (flag < 0) return undefined
  const folder = argv[flag + 1]
  if (argv[flag] === '--data-dir' && folder && !folder.startsWith('--')) return folder
  throw new Error('Name the data directory like this: npm start -- --data-dir <folder>')
}

/**
 * The data directory, created for the user alone. It is absolute, since agents are given paths in it and resolve
 * them in directories of their own.
 */
export function resolveDataDir(named: string | undefined): string {
  const dataDir = resolve(named ?? defaultUserDataPath())
  mkdirSync(dataDir, { recursive: true, mode: 0o700 })
  return dataDir
}

function defaultUserDataPath(): string {
  const home = homedir()
  switch (process.platform) {
    case 'darwin':
      return join(home, 'Library', 'Application Support', 'Ivra')
    case 'win32':
      return join(process.env.APPDATA || join(home, 'AppData', 'Roaming'), 'Ivra')
    default:
      return join(process.env.XDG_CONFIG_HOME || join(home, '.config'), 'Ivra')
  }
}
