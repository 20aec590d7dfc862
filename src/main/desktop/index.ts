import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { startBrowser } from './browser'
import { FirstWindowMemory } from './first-window'
import { claimedAt, claimInstance } from './instance-lock'
import type { DesktopShell } from './shell'

export interface ShellOptions {
  /** Absolute. One process at a time works on it, whatever build it is. */
  dataDir: string
  appName: string
  isPackaged: boolean
  /** The built pages, with their `index.html`. */
  pagesDir: string
  contentPolicy: string
  /** Browser permissions that pages get without asking, such as 'clipboard-read'. All others are refused. */
  permissions: string[]
  /** Vite's server, from which the pages come instead. */
  devServerUrl?: string
  /** Opens a port for test drivers; 0 takes a free one, noted in the browser's profile. */
  remoteDebuggingPort?: number
  /** The program's own arguments, which a running instance gets from this one. */
  argv: string[]
  headless: boolean
  /** Ends the process after a quit. */
  exit(code: number): void
}

/**
 * Starts the shell, with its first window on the way. Gives undefined when another process works on the data directory:
 * it has got our command line, and this process has nothing left to do.
 */
export async function createDesktopShell(options: ShellOptions): Promise<DesktopShell | undefined> {
  const folder = join(options.dataDir, 'desktop')
  const lock = await claimInstance(folder, options.argv)
  if (!lock) return undefined

  const memory = new FirstWindowMemory(folder)
  const { headless } = options
  const server = createServer()
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const start = () =>
    startBrowser(
      {
        appName: options.appName,
        profile: join(folder, 'profile'),
        crashDumps: join(options.dataDir, 'crash-dumps'),
        headless,
        remoteDebuggingPort: options.remoteDebuggingPort,
        firstAddress: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
      },
      memory.look,
    )
  const firstBrowser = start()
  firstBrowser.catch(() => {})
  // Starting takes the browser most of a second, in which the rest is loaded.
  const { assembleShell } = await import('./assemble-shell')
  return assembleShell({ options, lock, memory, headless, server, firstBrowser, startBrowser: start })
}

/** When the process that works on a data directory was started, in milliseconds since 1970; undefined when none does. */
export const runningSince = (dataDir: string): number | undefined => claimedAt(join(dataDir, 'desktop'))

export function hasNoDisplay(): boolean {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  return !['darwin', 'win32'].includes(process.platform) && !DISPLAY && !WAYLAND_DISPLAY
}
