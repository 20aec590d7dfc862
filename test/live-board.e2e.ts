import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { createPlaceWithProjects } from './builders/open-projects'
import { startProgram } from './builders/program'

it('shows what agents do to issues: at once, only in the windows of their project, and after an interruption', async () => {
  const place = await createPlaceWithProjects(['shop', 'blog'])
  const { window } = await startProgram(place)
  const open = async (project: string) => {
    const page = await window(`/repository/${project}`)
    await page.getByRole('button', { name: 'Board', exact: true }).click()
    const toReview = page.getByTestId('dashboard-role-group-human-review')
    await toReview.waitFor()
    const call = await place.connectAgent(project)
    return { page, toReview, inProgress: page.getByTestId('dashboard-cards-worker'), call }
  }
  const shop = await open('shop')
  const blog = await open('blog')
  await blog.call('create_issue', { title: 'Write a post', body: '' })
  await blog.page.getByRole('main').getByText('Write a post').waitFor()

  // Long before any window fetches its board of its own accord, but no test of the machine's speed.
  const soon = { timeout: 5000 }
  const title = 'Add a basket'
  await shop.call('create_issue', { title, body: '' })
  await shop.page.getByRole('main').getByText(title).waitFor(soon)
  await shop.call('add_label', { issue_number: 1, dispatch: true })
  await shop.inProgress.getByText(title).waitFor(soon)
  const items = [{ issue_number: 1, status: 'In Review' }]
  await shop.call('set_issue_status', { status_field_id: '', status_options: {}, items })
  await shop.toReview.getByText(title).waitFor(soon)

  expect(await blog.page.getByRole('main').getByText(title).count()).toBe(0)
  expect(await blog.toReview.getByText('Write a post').count()).toBe(0)

  const reconnect = await interrupt(shop.page)
  await shop.page.getByText('Connection lost').waitFor()
  await shop.call('create_issue', { title: 'Let customers pay later', body: '' })
  await reconnect()
  await shop.page.getByRole('main').getByText('Let customers pay later').waitFor()
  await shop.page.getByText('Connection lost').waitFor({ state: 'hidden' })
})

/** Cuts the page off from the main process until the returned function is called. */
async function interrupt(page: Page): Promise<() => Promise<void>> {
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
