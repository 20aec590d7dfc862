import type { ShellWindow } from '@main/desktop/shell'

export interface SecondaryWindowOptions {
  route: string
  width: number
  height: number
  x?: number
  y?: number
  title?: string
  minWidth?: number
  minHeight?: number
  /** The page starts with the boot steps on screen. */
  bootSkeleton?: boolean
}

/** `query` is added to the page's address, but not to the route under which the window is found again. */
type OpenOptions = Partial<Omit<SecondaryWindowOptions, 'route'>> & { query?: string }

/** Keeps one window per route, query included: asking for an open route focuses its window. */
export class WindowManager {
  readonly #factory: (options: SecondaryWindowOptions) => ShellWindow
  readonly #windows = new Map<string, { window: ShellWindow; forget: () => void }>()

  constructor(factory: (options: SecondaryWindowOptions) => ShellWindow) {
    this.#factory = factory
  }

  open(route: string, { query = '', ...options }: OpenOptions = {}): ShellWindow {
    const existing = this.get(route)
    if (existing) {
      existing.focus()
      return existing
    }
    const window = this.#factory({ width: 500, height: 400, ...options, route: route + query })
    this.#keep(route, window)
    return window
  }

  /** Registers a window made elsewhere, unless its route is taken. */
  adopt(route: string, window: ShellWindow): void {
    if (!window.destroyed && !this.isOpen(route)) this.#keep(route, window)
  }

  get(route: string): ShellWindow | undefined {
    const window = this.#windows.get(route)?.window
    return window?.destroyed ? undefined : window
  }

  isOpen(route: string): boolean {
    return this.get(route) !== undefined
  }

  /** Asks the window to close; it may ask back. */
  close(route: string): void {
    this.get(route)?.close()
  }

  openCount(prefix: string): number {
    return [...this.#windows.keys()].filter((route) => route.startsWith(prefix) && this.isOpen(route)).length
  }

  reregister(oldRoute: string, newRoute: string): void {
    const window = this.get(oldRoute)
    if (!window) return
    this.#windows.get(oldRoute)?.forget()
    this.#windows.delete(oldRoute)
    this.#keep(newRoute, window)
  }

  #keep(route: string, window: ShellWindow): void {
    this.#windows.get(route)?.forget()
    const forget = window.on('closed', () => this.#windows.delete(route))
    this.#windows.set(route, { window, forget })
  }
}
