import { isDeepStrictEqual } from 'node:util'
import type { Command, DevTools, ParamsOf } from './devtools'
import { isHeldBack, Notices } from './notices'
import { type PageReport, pageScript, REPORT_BINDING, SCRIPT_WORLD } from './page-script'
import type { Rectangle, ShellWindow, WindowNotices, WindowOptions } from './shell'

/** A page of the browser for a window's content: still empty, or waiting to be prepared before it loads it. */
export interface BrowserPage {
  devtools: DevTools
  targetId: string
  isEmpty: boolean
}

interface WindowNeeds {
  id: number
  options: WindowOptions
  /** A question or message of the shell's own, which the application does not count among its windows. */
  isDialog: boolean
  /** Where the pages come from. */
  origin: string
  isPackaged: boolean
  headless: boolean
  workAreas(): Rectangle[]
  /** The colour scheme that the pages get; undefined when they follow the system. */
  colorScheme(): 'light' | 'dark' | undefined
  /** Settles once the browser has the session cookie, without which the server refuses every page. */
  cookieStored(): Promise<unknown>
  focusChanged(window: BrowserWindow): void
  backgroundChanged(color: string): void
  systemThemeChanged(dark: boolean): void
  /** Called once, after the `closed` listeners. */
  gone(): void
}

type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

const MINIMUM_SIZE_DELAY_MS = 400

/** A window object is usable at once: commands that come before its page exists are carried out later. */
export class BrowserWindow implements ShellWindow {
  readonly id: number
  readonly options: WindowOptions
  readonly isDialog: boolean
  readonly #needs: WindowNeeds
  readonly #notices = new Notices<WindowNotices>()
  readonly #page: Promise<BrowserPage>
  #setPage!: (page: BrowserPage) => void
  #dropPage!: (error: Error) => void
  readonly #loadedOnce: Promise<void>
  #setLoadedOnce!: () => void

  #targetId: string | undefined
  #destroyed = false
  #loaded = false
  #crashed = false
  #focused = false
  /** The browser is about to ask whether the window may close, because the user wants it to. */
  #closing = false
  #url: string | undefined
  #bounds: Rectangle
  #state: WindowState = 'normal'
  /** Bounds that were set while the window was minimised or maximised. They apply once it is normal again. */
  #boundsOnceNormal: Rectangle | undefined
  /** The context in which the shell's own script runs in the page. */
  #scriptContext: number | undefined
  #title: string | undefined
  #badge = ''
  #isFlashing = false
  /** The badge that the page's title begins with at present. */
  #titlePrefix = ''
  #backgroundColor: string
  #sizeTimer: NodeJS.Timeout | undefined

  constructor(needs: WindowNeeds) {
    this.#needs = needs
    this.id = needs.id
    this.options = needs.options
    this.isDialog = needs.isDialog
    this.#backgroundColor = needs.options.backgroundColor
    this.#bounds = this.#initialBounds()
    this.#page = new Promise((resolve, reject) => {
      this.#setPage = resolve
      this.#dropPage = reject
    })
    this.#loadedOnce = new Promise((resolve) => {
      this.#setLoadedOnce = resolve
    })
    this.#page.catch(() => {})
  }

  get destroyed() {
    return this.#destroyed
  }
  get visible() {
    return !this.#destroyed && !this.options.hidden
  }
  get minimized() {
    return this.#state === 'minimized'
  }
  get maximized() {
    return this.#state === 'maximized'
  }
  get focused() {
    return this.#focused && !this.#destroyed
  }
  get usable() {
    return this.#loaded && !this.#crashed && !this.#destroyed
  }
  get crashed() {
    return this.#crashed
  }
  get url() {
    return this.#url ?? this.#address
  }
  get bounds() {
    return { ...this.#bounds }
  }
  get targetId() {
    return this.#targetId
  }

  on<N extends keyof WindowNotices>(notice: N, listener: (...args: WindowNotices[N]) => void) {
    return this.#notices.on(notice, listener)
  }

  setBounds(bounds: Partial<Rectangle>) {
    const { x, y, width, height } = { ...this.#bounds, ...bounds }
    if (this.#state === 'normal') {
      this.#bounds = { x, y, width, height }
      this.#place({ left: x, top: y, width, height })
    } else {
      // The system first gives the window its former place back.
      this.#boundsOnceNormal = { x, y, width, height }
      this.restore()
    }
  }
  /**
   * The browser has placed its first window by itself, and where it draws the title bar, on macOS and Windows, the others
   * have become larger by that. Mostly all is right: moving a window needlessly costs time.
   */
  correctBounds() {
    const wanted = this.bounds
    this.#page
      .then(async ({ devtools }) => {
        const { left, top, width, height } = (await devtools.send('Browser.getWindowForTarget')).bounds
        if (!isDeepStrictEqual({ x: left, y: top, width, height }, wanted)) this.setBounds(wanted)
      })
      .catch(() => {})
  }
  center() {
    this.setBounds(this.#centered(this.#bounds))
  }
  minimize() {
    this.#setState('minimized')
  }
  maximize() {
    this.#setState('maximized')
  }
  restore() {
    this.#setState('normal')
  }
  focus() {
    if (this.minimized) this.restore()
    this.#send('Page.bringToFront')
    // There, pages are not told.
    if (this.#needs.headless) this.#page.then(() => this.#reportFocus(true)).catch(() => {})
  }
  /** Another window has the focus now. */
  loseFocus() {
    this.#reportFocus(false)
  }

  setTitle(title: string) {
    this.#title = title
    this.#applyTitle()
  }
  /** A browser's window has no badge of its own, so it stands before the title, where taskbars show it. */
  setBadge(text: string) {
    this.#badge = text && `(${text}) `
    this.#applyTitle()
  }
  /** A browser cannot flash its frame, so a mark stands before the title. */
  flashFrame() {
    this.#isFlashing = !this.#focused
    this.#applyTitle()
  }
  /** Ignores the mouse and the keyboard, as the window behind a modal dialog does. */
  setInputBlocked(blocked: boolean) {
    // Not Input.setIgnoreInputEvents: with it the page no longer reports the focus, which must bring the dialog back.
    this.#send('Runtime.evaluate', { expression: `document.documentElement.inert = ${blocked}` })
  }
  setBackgroundColor(color: string) {
    this.#backgroundColor = color
    this.#needs.backgroundChanged(color)
    this.#applyBackground()
  }
  applyColorScheme() {
    this.#send('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-color-scheme', value: this.#needs.colorScheme() ?? '' }],
    })
  }

  close() {
    this.requestClose()
  }
  /** False when a listener has held the close back. */
  requestClose(): boolean {
    if (!this.#destroyed && !isHeldBack((event) => this.#notices.emit('close', event))) this.destroy()
    return this.#destroyed
  }
  destroy() {
    if (this.#destroyed) return
    const targetId = this.#targetId
    if (targetId) this.#send('Target.closeTarget', { targetId })
    this.reportGone()
  }
  /** The window is closed, by whomever. */
  reportGone() {
    if (this.#destroyed) return
    this.#destroyed = true
    clearTimeout(this.#sizeTimer)
    this.#dropPage(new Error('The window has been closed.'))
    this.#setLoadedOnce()
    this.#notices.emit('closed')
    this.#needs.gone()
  }
  reportCrashed() {
    this.#crashed = true
    this.#loaded = false
  }

  /** Only a window that was opened by another has neither tabs nor an address bar. */
  async openBeside(other: BrowserWindow): Promise<void> {
    // The script that may open windows comes with the page.
    await this.#loadedOnce
    const { x, y, width, height } = other.bounds
    const features = `popup,noopener,left=${x},top=${y},width=${width},height=${height}`
    this.#send('Runtime.evaluate', {
      expression: `void window.open(${JSON.stringify(other.#address)}, '_blank', '${features}')`,
      contextId: this.#scriptContext,
      userGesture: true,
    })
  }

  toggleDevTools() {
    this.#page
      .then(async ({ targetId, devtools: { browser } }) => {
        const open = await browser.send('Target.getDevToolsTarget', { targetId })
        if (open.targetId) await browser.send('Target.closeTarget', { targetId: open.targetId })
        else await browser.send('Target.openDevTools', { targetId })
      })
      .catch(() => {})
  }

  async evaluate(script: string): Promise<unknown> {
    await this.#loadedOnce
    const { devtools } = await this.#page
    if (this.#destroyed || this.#crashed) throw new Error('The page has gone.')
    const { result, exceptionDetails } = await devtools.send('Runtime.evaluate', {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (!exceptionDetails) return result.value
    const { description, value } = exceptionDetails.exception ?? {}
    // The browser describes an error as "<name>: <message>", with the stack below it.
    const message = description?.replace(/\n {4}at [\s\S]*$/, '').replace(/^\w*Error: /, '')
    throw new Error(message ?? String(value ?? exceptionDetails.text))
  }

  /** Binds the window to its page, and has it load. */
  attach(page: BrowserPage) {
    const { devtools } = page
    this.#targetId = page.targetId
    devtools.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === REPORT_BINDING) this.#receive(JSON.parse(payload), executionContextId)
    })
    devtools.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') void this.#answerCloseQuestion()
    })
    devtools.on('Page.frameNavigated', ({ frame: { parentId, url } }) => {
      const isOwn = isSamePage(url, this.#address) || url === `${this.#needs.origin}/`
      // The window has left its own page, by a link for example, and is brought back.
      if (!parentId && !isOwn && /^(https?|file|blob):/.test(url)) this.#send('Page.navigate', { url: this.#address })
    })
    this.#setPage(page)

    this.#send('Page.enable')
    this.#send('Runtime.enable')
    this.#send('Runtime.addBinding', { name: REPORT_BINDING, executionContextName: SCRIPT_WORLD })
    this.#applyBackground()
    if (this.#needs.colorScheme()) this.applyColorScheme()
    // The page may be loading already when these arrive, or still wait for its process.
    const runImmediately = true
    this.#send('Page.addScriptToEvaluateOnNewDocument', { source: 'window.open = () => null', runImmediately })
    const source = pageScript(this.#needs.isPackaged)
    this.#send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: SCRIPT_WORLD, runImmediately })
    this.#send('Runtime.runIfWaitingForDebugger')
    if (!page.isEmpty) return
    // Last, so that the page's process works through the commands above while the cookie is stored.
    this.#needs.cookieStored().then(
      () => this.#send('Page.navigate', { url: this.#address }),
      () => this.destroy(),
    )
  }

  /** The only address that the window shows, with the hash that it starts with. */
  get #address() {
    const { content } = this.options
    return `${this.#needs.origin}/window/${this.id}${content.kind === 'app' ? `#${content.route}` : ''}`
  }

  #receive(report: PageReport, executionContextId: number) {
    switch (report.kind) {
      case 'started':
        this.#loaded = false
        this.#crashed = false
        this.#url = report.url
        this.#scriptContext = executionContextId
        // Without a gesture the browser closes the window without asking.
        return this.#send('Runtime.evaluate', {
          expression: '0',
          contextId: executionContextId,
          userGesture: true,
        })
      case 'loaded':
        return this.#finishLoading()
      case 'url':
        this.#url = report.url
        // Without a history, no key, button or gesture can go back to an earlier route.
        return this.#send('Page.resetNavigationHistory')
      case 'closing':
        this.#closing = true
        return
      case 'focus':
        return this.#reportFocus(report.focused)
      case 'frame':
        return void this.#readFrame()
      case 'theme':
        if (!this.#needs.colorScheme()) this.#needs.systemThemeChanged(report.dark)
        return
    }
  }

  async #answerCloseQuestion() {
    const isClosing = this.#closing
    this.#closing = false
    // The page may not have noticed yet that the window was moved, and listeners save its last position.
    if (isClosing) await this.#readFrame()
    const held = isClosing && !this.#destroyed && isHeldBack((event) => this.#notices.emit('close', event))
    this.#send('Page.handleJavaScriptDialog', { accept: !held || this.#destroyed })
  }

  #finishLoading() {
    this.#loaded = true
    this.#setLoadedOnce()
    this.#titlePrefix = ''
    this.#applyTitle()
    // The empty first page must not be one step back.
    this.#send('Page.resetNavigationHistory')
    this.#notices.emit('loaded')
  }

  #reportFocus(focused: boolean) {
    if (focused === this.#focused || this.#destroyed) return
    this.#focused = focused
    if (focused && this.#isFlashing) {
      this.#isFlashing = false
      this.#applyTitle()
    }
    this.#needs.focusChanged(this)
    this.#notices.emit(focused ? 'focus' : 'blur')
  }

  async #readFrame(): Promise<void> {
    const page = await this.#page
    const answer = await page.devtools.send('Browser.getWindowForTarget').catch(() => undefined)
    if (!answer || this.#destroyed || this.options.hidden) return
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState = 'normal' } = answer.bounds
    const before = { ...this.#bounds, state: this.#state }
    this.#state = windowState
    // A minimised window reports where the system has put it, which is no position to restore.
    if (windowState === 'minimized') return
    this.#bounds = { x, y, width, height }
    if (x !== before.x || y !== before.y) this.#notices.emit('move')
    if (width !== before.width || height !== before.height) this.#notices.emit('resize')
    const maximized = windowState === 'maximized'
    if (maximized !== (before.state === 'maximized')) this.#notices.emit('maximize', maximized)
    if (this.#boundsOnceNormal && windowState === 'normal') {
      const bounds = this.#boundsOnceNormal
      this.#boundsOnceNormal = undefined
      this.setBounds(bounds)
    }
    this.#keepMinimumSize()
  }

  /** The browser knows no minimum, so a window that was made too small grows back once the user lets go. */
  #keepMinimumSize() {
    clearTimeout(this.#sizeTimer)
    const { minWidth = 0, minHeight = 0 } = this.options
    const area = this.#needs.workAreas()[0]
    const width = Math.max(this.#bounds.width, Math.min(minWidth, area?.width ?? minWidth))
    const height = Math.max(this.#bounds.height, Math.min(minHeight, area?.height ?? minHeight))
    if (this.#state !== 'normal' || (width === this.#bounds.width && height === this.#bounds.height)) return
    this.#sizeTimer = setTimeout(() => this.setBounds({ width, height }), MINIMUM_SIZE_DELAY_MS)
  }

  #initialBounds(): Rectangle {
    const { x, y, width, height } = this.options
    const centered = this.#centered({ x: 0, y: 0, width, height })
    return { x: x ?? centered.x, y: y ?? centered.y, width, height }
  }

  #centered({ width, height }: Rectangle): Rectangle {
    const area = this.#needs.workAreas()[0] ?? { x: 0, y: 0, width, height }
    const x = area.x + Math.max(0, Math.round((area.width - width) / 2))
    const y = area.y + Math.max(0, Math.round((area.height - height) / 2))
    return { x, y, width, height }
  }

  #setState(windowState: WindowState) {
    this.#place({ windowState })
    void this.#readFrame().catch(() => {})
  }

  #place(bounds: { windowState?: WindowState; left?: number; top?: number; width?: number; height?: number }) {
    this.#page
      .then(async ({ devtools }) => {
        const { windowId } = await devtools.send('Browser.getWindowForTarget')
        await devtools.send('Browser.setWindowBounds', { windowId, bounds })
      })
      .catch(() => {})
  }

  #applyTitle() {
    const before = this.#titlePrefix
    const prefix = (this.#isFlashing ? '● ' : '') + this.#badge
    if (!this.#loaded || (this.#title === undefined && prefix === before)) return
    this.#titlePrefix = prefix
    // Without a title of the shell's, the page's own stays.
    const title =
      this.#title === undefined ? `document.title.replace(${JSON.stringify(before)}, '')` : JSON.stringify(this.#title)
    this.#send('Runtime.evaluate', { expression: `document.title = ${JSON.stringify(prefix)} + ${title}` })
  }

  #applyBackground() {
    const [r = 0, g = 0, b = 0] = (this.#backgroundColor.match(/[\da-f]{2}/gi) ?? []).map((hex) => parseInt(hex, 16))
    this.#send('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b, a: 1 } })
  }

  /** Commands to a window that has gone have nothing left to do. */
  #send<M extends Command>(method: M, params?: ParamsOf<M>): void {
    this.#page.then(({ devtools }) => devtools.send(method, params)).catch(() => {})
  }
}

function isSamePage(url: string, address: string): boolean {
  return url.split('#')[0] === address.split('#')[0]
}
