import { execFile } from 'node:child_process'
import { mergePaths } from './merge-paths'

const MACHINE_ENVIRONMENT_KEY = 'HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment'
export const USER_ENVIRONMENT_KEY = 'HKCU\\Environment'

/** The `Path` stored under a registry key, with references such as %SystemRoot% as they stand. */
export function queryRegistryPath(key: string, env: NodeJS.ProcessEnv): Promise<string | undefined> {
  return new Promise((resolve) => {
    const options = { env, timeout: 5000, windowsHide: true }
    execFile('reg', ['query', key, '/v', 'Path'], options, (error, output) => {
      const stored = error ? undefined : /Path\s+REG_(?:EXPAND_)?SZ[^\S\r\n]+(.*)/i.exec(output)?.[1]
      resolve(stored?.trim() || undefined)
    })
  })
}

/** The PATH a program started now would get, followed by what only this process has. */
export async function readWindowsPath(env: NodeJS.ProcessEnv): Promise<string> {
  const [machine, user] = await Promise.all([
    queryRegistryPath(MACHINE_ENVIRONMENT_KEY, env),
    queryRegistryPath(USER_ENVIRONMENT_KEY, env),
  ])
  const expanded = [machine, user].map((path) =>
    path?.replace(/%([^%;]+)%/g, (reference, name: string) => env[name] ?? reference),
  )
  return mergePaths('win32', ...expanded, env.PATH)
}

/** An application that Windows starts at login, or after an update, may have an outdated PATH. */
export async function rebuildWindowsPath(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): Promise<void> {
  if (platform === 'win32') env.PATH = await readWindowsPath(env)
}
