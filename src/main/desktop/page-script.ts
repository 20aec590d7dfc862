/** The function by which the script below reports to the main process; pages themselves do not see it. */
export const REPORT_BINDING = 'reportToShell'

/** The script's own world in every page: it shares the page's events, but none of its variables. */
export const SCRIPT_WORLD = 'shell'

export type PageReport =
  | { kind: 'started'; url: string }
  | { kind: 'loaded' }
  /** Within the page, which goes on. */
  | { kind: 'url'; url: string }
  /** The user closes the window; the browser's question whether it may follows. */
  | { kind: 'closing' }
  | { kind: 'focus'; focused: boolean }
  /** The window was moved, resized, minimised or restored. */
  | { kind: 'frame' }
  | { kind: 'theme'; dark: boolean }

/**
 * Makes an application window of a browser window: tells what happens to it, has the browser ask before it closes,
 * keeps it on its own page, and takes away the keys and menu items of a browser. A page's own handlers always come
 * first. Reloading (`location.reload()`) is told apart from closing and needs no preparation by the page.
 */
export const pageScript = (packaged: boolean) => `(() => {
  if (window === top && !location.pathname.startsWith('/window/')) return
  const report = (value) => ${REPORT_BINDING}(JSON.stringify(value))
  const address = (url) => url.split('#')[0]
  const isMac = navigator.platform.startsWith('Mac')
  const isEditable = (target) => target instanceof HTMLElement &&
    (target.isContentEditable || target.matches('input, textarea'))

  // Added anew for each event, the listener is the last one that the event reaches.
  const afterThePage = (type, listener) => {
    const own = (event) => { if (!event.defaultPrevented && listener(event)) event.preventDefault() }
    const last = () => {
      removeEventListener(type, own)
      addEventListener(type, own, { once: true })
    }
    addEventListener(type, last, true)
  }

  const isLostDrop = ({ target, dataTransfer: { types } }) => types.includes('Files')
    ? !target.matches?.('input[type=file]')
    : types.includes('text/uri-list') && !isEditable(target)
  afterThePage('dragover', (event) => {
    if (isLostDrop(event)) event.dataTransfer.dropEffect = 'none'
    return isLostDrop(event)
  })
  afterThePage('drop', isLostDrop)
  if (window !== top) return

  // An inert page, behind a modal dialog, would still get its shortcuts.
  addEventListener('keydown', (event) => {
    if (!document.documentElement.inert) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }, true)

  const leadsAway = (event) => {
    const link = event.composedPath().find((element) => element.localName === 'a' && element.href)
    if (!link) return false
    const opensWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    return opensWindow || link.hasAttribute('download') || address(String(link.href)) !== address(location.href)
  }
  afterThePage('click', leadsAway)
  afterThePage('auxclick', leadsAway)
  afterThePage('contextmenu', () => true)
  // The mouse's back and forward buttons, and zooming by wheel or pinch.
  afterThePage('mouseup', ({ button }) => button > 2)
  // A listener that may cancel the wheel makes scrolling wait for the page, so it exists only while Ctrl is held.
  const cancelZoom = (event) => { if (event.ctrlKey || event.metaKey) event.preventDefault() }
  for (const type of ['keydown', 'keyup', 'pointermove']) {
    addEventListener(type, ({ ctrlKey, metaKey }) => {
      if (ctrlKey || metaKey) addEventListener('wheel', cancelZoom, { capture: true, passive: false })
      else removeEventListener('wheel', cancelZoom, true)
    }, true)
  }

  // The browser matches its shortcuts by keyCode, which names the Latin letter under every keyboard layout.
  const isEditingKey = ({ key, keyCode, shiftKey }) =>
    /^(Arrow\\w+|Home|End|Backspace|Insert|Enter|Control|Meta|Shift| )$/.test(key) ||
    (key === 'Delete' && !shiftKey) ||
    [...(shiftKey ? 'VZ' : 'ACVXYZ')].some((letter) => letter.charCodeAt(0) === keyCode)
  // Ctrl, on macOS Cmd, with zero, plus or minus, also on the number pad.
  const isZoomKey = ({ keyCode, ctrlKey, metaKey, altKey }) =>
    (isMac ? metaKey : ctrlKey) && !altKey && [48, 96, 107, 109, 187, 189].includes(keyCode)
  const opensDevTools = ({ key, code, shiftKey }) => key === 'F12' || (shiftKey && /^Key[CI]$/.test(code))
  afterThePage('keydown', (event) => {
    const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event
    if (${!packaged} && opensDevTools(event)) return false
    // The system's keys: closing a window, its window menu, and characters by number on Windows.
    if (altKey && !isMac && /^(F4|Space|Numpad\\d|Alt\\w+)$/.test(code)) return false
    if (isZoomKey(event)) return false
    if (/^(F\\d+|Browser\\w+)$/.test(key) || (shiftKey && key === 'Escape')) return true
    // On macOS, Cmd+H hides the application and Cmd+M minimises the window.
    if (isMac) return metaKey && !isEditingKey(event) && (shiftKey || ![72, 77].includes(event.keyCode))
    // Both together are AltGr, which types characters.
    if (ctrlKey && altKey) return false
    return altKey || (ctrlKey && !isEditingKey(event))
  })

  let reloading = false
  navigation.addEventListener('navigate', (event) => {
    const { navigationType, destination } = event
    if (destination.sameDocument && address(destination.url) === address(location.href)) return
    if (navigationType === 'reload' || address(destination.url) === address(location.href)) {
      reloading = true
      // The page may still cancel it.
      setTimeout(() => { reloading = false }, 1000)
    } else event.preventDefault()
  })
  addEventListener('beforeunload', (event) => {
    if (reloading) return
    report({ kind: 'closing' })
    event.preventDefault()
  })

  let focused = false
  let blurring
  const reportFocus = () => {
    if (focused !== document.hasFocus()) report({ kind: 'focus', focused: focused = document.hasFocus() })
  }
  addEventListener('focus', () => { clearTimeout(blurring); reportFocus() })
  // Focus that goes to a frame in the page, or to a question of the browser's, comes back or stays in the window.
  addEventListener('blur', () => { clearTimeout(blurring); blurring = setTimeout(reportFocus, 50) })

  let frame = ''
  const reportFrame = () => {
    const now = [screenX, screenY, outerWidth, outerHeight, document.visibilityState].join()
    if (now !== frame) report({ kind: 'frame' })
    frame = now
  }
  addEventListener('resize', reportFrame)
  document.addEventListener('visibilitychange', reportFrame)
  // Nothing tells a page that its window was moved. A fast timer would keep an idle processor busy, so the position is
  // also checked whenever the user turns to the window or away from it.
  for (const type of ['focus', 'blur', 'keydown', 'pointerdown']) addEventListener(type, reportFrame, true)
  setInterval(reportFrame, 10000)

  const darkScheme = matchMedia('(prefers-color-scheme: dark)')
  const reportTheme = () => report({ kind: 'theme', dark: darkScheme.matches })
  darkScheme.addEventListener('change', reportTheme)

  report({ kind: 'started', url: location.href })
  if (document.readyState === 'complete') report({ kind: 'loaded' })
  else addEventListener('load', () => report({ kind: 'loaded' }))
  navigation.addEventListener('currententrychange', () => report({ kind: 'url', url: location.href }))
  reportFrame()
  reportTheme()
  // A page that starts again does not know what was reported before.
  setTimeout(() => report({ kind: 'focus', focused: focused = document.hasFocus() }), 200)
})()`
