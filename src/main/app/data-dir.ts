import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** In PowerShell, `npm` is a script that may be forbidden and may drop the "--". */
export const DATA_DIR_USAGE = `${process.platform === 'win32' ? 'npm.cmd' : 'npm'} start -- --data-dir <folder>`

/** Throws for any argument that it cannot read: ignoring it would open the user's real data. */
export function parseDataDirFlag(argv: string[]): string | undefined {
  const flag = argv.indexOf('--data-dir')
  const folder = flag < 0 ? undefined : argv[flag + 1]
  if (flag >= 0 && (!folder || folder.startsWith('--'))) {
    throw new Error(`Name the data directory like this: ${DATA_DIR_USAGE}`)
  }
  const others = flag < 0 ? argv : argv.toSpliced(flag, 2)
  // The system passes links of the application's own scheme on in this way.
  const unknown = others.find((argument) => !/^(--remote-debugging-port=\d+$|ivra:)/.test(argument))
  if (unknown) throw new Error(`The argument "${unknown}" is not known. To name the data directory: ${DATA_DIR_USAGE}`)
  return folder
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
