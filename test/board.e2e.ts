/*
 * Checks the board in the running program: an agent creates issues through tools, and the test
 * moves them by mouse and keyboard, reads their details and restarts the program on the same data.
 * The steps build on each other, since every expected order is the result of the moves before it.
 * Issues 1, 2 and 3 are Basket, Invoice and Search, and later steps address them by either.
 * Because the page follows changes with a delay, `columnsOf` supplies a reader that is polled
 * until the order fits.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { createPlaceWithProjects } from './builders/open-projects'
import { startProgram } from './builders/program'

const body = `
Customers ask for **this**.

\`\`\`mermaid
flowchart LR
  Basket --> Order
\`\`\``

it('moves issues by mouse and by keyboard, shows their details, and comes back as it was left', async () => {
  const place = await createPlaceWithProjects(['shop'])
  const first = await startProgram(place)
  const page = await first.window('/repository/shop')
  const columns = columnsOf(page)
  await page.getByRole('button', { name: 'Board', exact: true }).click()
  const callTool = await place.connectAgent('shop')
  for (const title of ['Basket', 'Invoice', 'Search']) await callTool('create_issue', { title, body })
  await callTool('post_issue_comment', { issue_number: 1, body: 'Use the *new* prices' })
  await expect.poll(columns).toEqual({ 'To Do': ['Basket', 'Invoice', 'Search'], Done: [] })

  const card = (title: string) => page.getByRole('main').getByRole('button', { name: title })
  const setStatus = (issue_number: number, status: string) =>
    callTool('set_issue_status', { status_field_id: '', status_options: {}, items: [{ issue_number, status }] })
  // Space lifts Search and two steps up bring it above Basket. While it is still lifted, an agent
  // takes Invoice out of the column, so the places computed at the lift no longer hold.
  await card('Search').focus()
  for (const key of ['Space', 'ArrowUp', 'ArrowUp']) await page.keyboard.press(key)
  await setStatus(2, 'In Review')
  // Where the lifted card would go, it must not lie on what is there by now.
  const gap = async () => {
    // Distance from the lower edge of Search to the upper edge of Basket: with Search at 100 and
    // 40 high, and Basket at 148, it is 8. An overlap makes it negative.
    const [upper, lower] = await Promise.all([3, 1].map((n) => page.locator(`[data-card=issue-${n}]`).boundingBox()))
    return (lower?.y ?? 0) - (upper?.y ?? 0) - (upper?.height ?? 0)
  }
  await expect.poll(gap).toBeCloseTo(8, 0)
  // Escape cancels the lift, so the order must be the initial one once Invoice is back.
  await page.keyboard.press('Escape')
  await setStatus(2, 'To Do')
  await expect.poll(columns).toEqual({ 'To Do': ['Basket', 'Invoice', 'Search'], Done: [] })

  await drag(card('Search'), card('Basket'))
  await expect.poll(columns).toEqual({ 'To Do': ['Search', 'Basket', 'Invoice'], Done: [] })
  // Done has no cards yet, so its heading serves as the target.
  await drag(card('Invoice'), page.getByRole('heading', { name: 'Done' }))
  await expect.poll(columns).toEqual({ 'To Do': ['Search', 'Basket'], Done: ['Invoice'] })

  await card('Search').focus()
  for (const key of ['Space', 'ArrowDown', 'Space']) await page.keyboard.press(key)
  await expect.poll(columns).toEqual({ 'To Do': ['Basket', 'Search'], Done: ['Invoice'] })
  await card('Search').focus()
  for (const key of ['Space', 'ArrowRight', 'ArrowRight', 'Space']) await page.keyboard.press(key)
  await expect.poll(columns).toEqual({ 'To Do': ['Basket'], Done: ['Search', 'Invoice'] })
  // The focused element may lie inside the card, hence `closest`. Focus has to follow Search into
  // its new column, or keyboard users would lose their place.
  const focused = () => page.evaluate(() => document.activeElement?.closest('[data-card]')?.getAttribute('data-card'))
  await expect.poll(focused).toBe('issue-3')

  const details = page.getByRole('complementary', { name: 'Issue details' })
  await card('Invoice').press('Enter')
  await details.getByRole('heading', { name: 'Invoice' }).waitFor()
  const [shown, beside] = await Promise.all([card('Invoice').boundingBox(), details.boundingBox()])
  // The defaults make a missing box fail the comparison: no card gives Infinity on the left, no
  // details give 0 on the right.
  expect((shown?.x ?? Infinity) + (shown?.width ?? 0)).toBeLessThan(beside?.x ?? 0)

  // "Start" appears in the row when the pointer reaches it, and must not take the click.
  const number = await page.getByRole('group', { name: 'To Do' }).getByRole('button', { name: 'Open #1' }).boundingBox()
  if (!number) throw new Error('The issue has no number')
  // Clicks the bare coordinates, because a locator's click would wait until nothing covers the
  // target and so hide an overlap.
  await page.mouse.click(number.x + number.width / 2, number.y + number.height / 2)
  await details.locator('strong', { hasText: 'this' }).waitFor()
  await details.getByRole('img', { name: 'Mermaid diagram' }).waitFor()
  await details.locator('em', { hasText: 'new' }).waitFor()
  await callTool('post_issue_comment', { issue_number: 1, body: 'Posted while open' })
  // Sooner than the board's periodic refresh would bring it.
  await details.getByText('Posted while open').waitFor({ timeout: 10_000 })

  await page.getByRole('button', { name: 'List view' }).click()
  await page.getByRole('button', { name: 'Sort by priority' }).click()
  await page.getByRole('button', { name: 'Disable sort by priority' }).waitFor()
  first.program.kill('SIGINT')
  // The first program must be gone before a second one starts on the same place.
  await first.exited

  const second = await startProgram(place)
  const again = await second.window('/repository/shop')
  await again.getByRole('button', { name: 'Board', exact: true }).click()
  await again.getByRole('button', { name: 'Disable sort by priority' }).waitFor()
  await expect.poll(columnsOf(again)).toEqual({ 'To Do': ['Basket'], Done: ['Search', 'Invoice'] })
})

/** The titles in the columns between which a user moves issues. */
function columnsOf(page: Page) {
  // Returns a function so that `expect.poll` can read anew each time. The two columns are read one
  // after the other, so a single reading in the middle of a move may be inconsistent.
  return async () => {
    const titles = (name: string) =>
      page.getByRole('region', { name, exact: true }).locator('[data-main]').allTextContents()
    return { 'To Do': await titles('To Do'), Done: await titles('Done') }
  }
}

async function drag(from: Locator, to: Locator): Promise<void> {
  const mouse = from.page().mouse
  await from.hover()
  await mouse.down()
  // Measured after the press, as lifting a card may shift the others.
  const box = await to.boundingBox()
  if (!box) throw new Error('There is no such place')
  // Moves in ten steps, so that the page sees a drag with positions in between and not one jump.
  await mouse.move(box.x + box.width / 2, box.y + box.height / 2, { steps: 10 })
  await mouse.up()
}
