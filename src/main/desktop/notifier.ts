import type { Browser } from './browser'
import type { DevTools } from './devtools'

interface Notification {
  title: string
  body: string
  onClick: () => void
}

const CLICKED = 'notificationClicked'

/**
 * Shows notifications from a hidden page with an address of its own: the application's pages stay without the
 * permission, and a notification stays clickable when the window it came from has closed.
 */
export class Notifier {
  readonly #pages = new WeakMap<Browser, Promise<DevTools>>()
  readonly #clicks = new Map<string, () => void>()
  #lastId = 0

  async show(browser: Browser, origin: string, { title, body, onClick }: Notification): Promise<void> {
    const page = this.#pages.get(browser) ?? this.#open(browser, origin)
    this.#pages.set(browser, page)
    page.catch(() => this.#pages.delete(browser))
    const id = String(++this.#lastId)
    this.#clicks.set(id, onClick)
    const options = JSON.stringify({ body, silent: true })
    await (await page).send('Runtime.evaluate', {
      expression: `new Notification(${JSON.stringify(title)}, ${options}).onclick = () => ${CLICKED}('${id}')`,
    })
  }

  async #open(browser: Browser, origin: string): Promise<DevTools> {
    const { devtools } = browser
    await devtools.send('Browser.grantPermissions', { origin, permissions: ['notifications'] })
    const { targetId } = await devtools.send('Target.createTarget', { url: 'about:blank', hidden: true })
    devtools.on('Target.targetCrashed', (crashed) => {
      if (crashed.targetId !== targetId) return
      // It answers nothing any more; the next notification gets a new one.
      this.#pages.delete(browser)
      devtools.send('Target.closeTarget', { targetId }).catch(() => {})
    })
    const { sessionId } = await devtools.send('Target.attachToTarget', { targetId, flatten: true })
    const page = devtools.page(sessionId)
    page.on('Runtime.bindingCalled', ({ payload }) => {
      this.#clicks.get(payload)?.()
      this.#clicks.delete(payload)
    })
    const loaded = new Promise<void>((resolve) => page.on('Page.loadEventFired', () => resolve()))
    await page.send('Page.enable')
    await page.send('Page.navigate', { url: origin })
    await loaded
    await page.send('Runtime.addBinding', { name: CLICKED })
    return page
  }
}
