import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** The argument after the first `--data-dir`; the form with an equals sign is not recognised. */
export function parseDataDirFlag(argv: string[]): string | undefined {
  const flag = argv.indexOf('--data-dir')
  return flag < 0 ? undefined : argv[flag + 1]
}

/**
 * The data directory, created for the user alone. It is absolute, since agents are given paths in it and resolve
 * them in directories of their own.
 */
export function resolveDataDir(argv: string[], userDataPath = defaultUserDataPath()): string {
  const dataDir = resolve(parseDataDirFlag(argv) || userDataPath)
  mkdirSync(dataDir, { recursive: true, mode: 0o700 })
  return dataDir
}

function defaultUserDataPath(): string {
  const home = homedir()
  switch (process.platform) {
    case 'darwin':
      return join(home, 'Library', 'Application Support', 'Ivra')
    case 'win32':
      return join(process.env.APPDATA ?? join(home, 'AppData', 'Roaming'), 'Ivra')
    default:
      return join(process.env.XDG_CONFIG_HOME ?? join(home, '.config'), 'Ivra')
  }
}
