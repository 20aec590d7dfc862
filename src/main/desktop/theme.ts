import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import type { Theme } from './shell'

type Source = 'system' | 'light' | 'dark'

export class ShellTheme implements Theme {
  readonly #applySource: () => void
  readonly #listeners = new Set<() => void>()
  #systemDark: boolean
  #source: Source = 'system'

  /** `applySource` brings the pages the new source, and reports the system's own choice when that is in force again. */
  constructor(systemDark: boolean, applySource: () => void) {
    this.#systemDark = systemDark
    this.#applySource = applySource
  }

  get dark() {
    return this.#source === 'system' ? this.#systemDark : this.#source === 'dark'
  }

  get source() {
    return this.#source
  }

  setSource(source: Source) {
    if (source === this.#source) return
    this.#change(() => {
      this.#source = source
    })
    this.#applySource()
  }

  setSystemDark(dark: boolean) {
    this.#change(() => {
      this.#systemDark = dark
    })
  }

  onChange(listener: () => void) {
    this.#listeners.add(listener)
  }

  #change(change: () => void) {
    const before = this.dark
    change()
    if (this.dark !== before) for (const listener of this.#listeners) listener()
  }
}

/** Asks the desktop itself, for when the browser cannot tell. Undefined where nobody knows. */
export async function readDesktopDark(): Promise<boolean | undefined> {
  try {
    const { stdout } = await promisify(execFile)('gsettings', ['get', 'org.gnome.desktop.interface', 'color-scheme'])
    return stdout.includes('dark')
  } catch {
    return undefined
  }
}
