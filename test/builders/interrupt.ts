import type { Page } from 'playwright-core'
import { expect } from 'vitest'

/** Cuts the page off from the main process until the returned function is called. */
export async function interrupt(page: Page): Promise<() => Promise<void>> {
  const debug = await page.context().newCDPSession(page)
  const { result } = await debug.send('Runtime.evaluate', { expression: 'WebSocket.prototype' })
  // The prototype of the class below would be found too, and is no socket.
  const { objects } = await debug.send('Runtime.queryObjects', { prototypeObjectId: result.objectId ?? '' })
  const original = await page.evaluateHandle(() => {
    const { WebSocket } = globalThis
    globalThis.WebSocket = class extends WebSocket {
      constructor(url: string | URL) {
        super(`${url}/nowhere`)
      }
    }
    return WebSocket
  })
  const closing = await debug.send('Runtime.callFunctionOn', {
    objectId: objects.objectId,
    functionDeclaration:
      'function () { const open = this.filter((socket) => socket.readyState === 1); for (const socket of open) socket.close(); return open.length }',
    returnByValue: true,
  })
  expect(closing.result.value).toBe(1)
  return () =>
    page.evaluate((WebSocket) => {
      globalThis.WebSocket = WebSocket
    }, original)
}
