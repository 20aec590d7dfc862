import { createWindowEndpoint } from '@main/core/window-bridge/create-window-endpoint'
import { WindowManager } from '@main/core/windows/window-manager'
import type {
  DesktopShell,
  Holdable,
  PageMessages,
  Rectangle,
  ShellWindow,
  WindowNotices,
  WindowOptions,
} from '@main/desktop/shell'
import { decode, encode } from '@shared/window-bridge/wire'

type Frame = string | Uint8Array<ArrayBuffer>

/**
 * A desktop shell without a browser. Its windows load, take the focus, close and hold back as real ones do, and the real
 * window endpoint is connected to them; what a page sends and gets is up to the test.
 */
export function createTestShell({ isPackaged = true, ...answers }: Partial<DesktopShell> = {}) {
  const windows: TestWindow[] = []
  const pushes: { window: TestWindow; member: string; args: unknown[] }[] = []
  const pages = new Map<number, (frame: Frame) => void>()
  let focused: TestWindow | undefined
  let receive: Parameters<PageMessages['onMessage']>[0] = () => {}
  let answerNow: Parameters<PageMessages['onSyncRequest']>[0] = () => 'null'

  class TestWindow {
    readonly id = windows.length + 1
    readonly #listeners = new Map<string, Set<(...args: unknown[]) => void>>()
    destroyed = false
    crashed = false
    loaded = false
    bounds: Rectangle
    url: string

    constructor({ content, x = 0, y = 0, width, height }: WindowOptions) {
      this.bounds = { x, y, width, height }
      this.url = `http://localhost/${this.id}#${content.kind === 'app' ? content.route : ''}`
      windows.push(this)
      setImmediate(() => {
        if (this.destroyed) return
        this.loaded = true
        this.focus()
        this.emit('loaded')
      })
    }
    get visible() {
      return !this.destroyed
    }
    get usable() {
      return this.loaded && !this.crashed && !this.destroyed
    }
    on<N extends keyof WindowNotices>(notice: N, listener: (...args: WindowNotices[N]) => void) {
      const own = listener as (...args: unknown[]) => void
      const all = this.#listeners.get(notice) ?? new Set()
      this.#listeners.set(notice, all.add(own))
      return () => all.delete(own)
    }
    emit<N extends keyof WindowNotices>(notice: N, ...args: WindowNotices[N]) {
      for (const listener of [...(this.#listeners.get(notice) ?? [])]) listener(...args)
    }
    setBounds(bounds: Partial<Rectangle>) {
      Object.assign(this.bounds, bounds)
    }
    focus() {
      focused = this
      this.emit('focus')
    }
    close() {
      let held = false
      const event: Holdable = {
        hold() {
          held = true
        },
      }
      this.emit('close', event)
      if (!held) this.destroy()
    }
    destroy() {
      if (this.destroyed) return
      this.destroyed = true
      if (focused === this) focused = undefined
      this.emit('closed')
    }
  }

  const open = () => windows.filter(({ destroyed }) => !destroyed) as unknown as ShellWindow[]
  const messages: PageMessages = {
    send(pageId, frame) {
      const message = decode(frame)
      const window = windows.find(({ id }) => id === pageId)
      if (window && message?.kind === 'push') pushes.push({ window, member: message.member, args: message.args })
      pages.get(pageId)?.(frame)
    },
    onMessage(listener) {
      receive = listener
    },
    onSyncRequest(listener) {
      answerNow = listener
    },
  }
  const shell = {
    isPackaged,
    messages,
    createWindow: (options: WindowOptions) => new TestWindow(options),
    windows: open,
    focusedWindow: () => focused,
    workAreas: () => [{ x: 0, y: 0, width: 1920, height: 1080 }],
    setApplicationMenu() {},
    ...answers,
  } as unknown as DesktopShell
  const endpoint = createWindowEndpoint({ messages, windows: open })
  const windowManager = new WindowManager(({ route, ...size }) => {
    const start = { colorScheme: '', bootSkeleton: false, platform: '', defaultShell: '' }
    return shell.createWindow({ ...size, backgroundColor: '', content: { kind: 'app', route, start } })
  })

  return {
    shell,
    endpoint,
    windows,
    windowManager,
    /** Lists the messages to pages, as [window id, member, ...arguments]. */
    told: (member?: string) =>
      pushes
        .filter((push) => !member || push.member === member)
        .map(({ window, member, args }) => [window.id, member, ...args]),
    /** Lets the main process hear a page. */
    fromPage: (window: { id: number }, frame: Frame) => receive(window as ShellWindow, frame),
    command: (window: { id: number }, member: string, ...args: unknown[]) =>
      receive(window as ShellWindow, encode({ kind: 'command', member, args }) as Frame),
    askNow: (window: { id: number }, member: string) =>
      JSON.parse(answerNow(window as ShellWindow, JSON.stringify(member))),
    /** Lets a page hear the main process. */
    connectPage: (window: { id: number }, hear: (frame: Frame) => void) => pages.set(window.id, hear),
  }
}
