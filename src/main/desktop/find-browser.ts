// The start script uses this file too, so it imports nothing but Node's own modules.
import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, isAbsolute, join, resolve } from 'node:path'

// On Ubuntu, `chromium` is often a snap, which may not write to hidden folders, so Chrome goes first.
const COMMANDS = [
  'google-chrome',
  'google-chrome-stable',
  'chromium',
  'chromium-browser',
  'microsoft-edge',
  'microsoft-edge-stable',
  'brave-browser',
  'brave',
]
const MAC_APPLICATIONS = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser']
const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
]

/**
 * The path of an installed browser that can host the windows. The variable IVRA_BROWSER, a path or the name of a
 * command, wins: when it names nothing that can be run, no other browser is taken in its place.
 */
export function findBrowser(): string | undefined {
  const { env, platform } = process
  const chosen = env.IVRA_BROWSER
  if (chosen) return /[\\/]/.test(chosen) ? runnable(resolve(chosen)) : onPath([chosen], env)
  return onPath(COMMANDS, env) ?? usualPlaces(env, platform).map(runnable).find(Boolean)
}

function onPath(commands: string[], env: NodeJS.ProcessEnv): string | undefined {
  const folders = (env.PATH ?? env.Path ?? '').split(delimiter).filter(isAbsolute)
  for (const command of commands) {
    for (const folder of folders) {
      const found = runnable(join(folder, command)) ?? runnable(join(folder, `${command}.exe`))
      if (found) return found
    }
  }
  return undefined
}

function usualPlaces(env: NodeJS.ProcessEnv, platform: string): string[] {
  if (platform === 'darwin') {
    return MAC_APPLICATIONS.flatMap((name) =>
      ['/Applications', join(env.HOME ?? '/', 'Applications')].map((folder) =>
        join(folder, `${name}.app`, 'Contents', 'MacOS', name),
      ),
    )
  }
  if (platform === 'win32') {
    const folders = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter((folder) => folder)
    return WINDOWS_PROGRAMS.flatMap((program) => folders.map((folder) => `${folder}\\${program}`))
  }
  return ['/snap/bin/chromium', '/opt/google/chrome/chrome', '/opt/brave.com/brave/brave']
}

function runnable(path: string): string | undefined {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile() ? path : undefined
  } catch {
    return undefined
  }
}
