import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { createPlace, startProgram } from './builders/program'

it('follows the log until the user scrolls up, and again from its end', async () => {
  const { window } = await startProgram(createPlace())
  const start = await window('/startup')
  const log = (from: number, to: number) =>
    start.evaluate(
      ([from, to]) => {
        for (let number = from; number <= to; number++) {
          const data = number % 10 === 0 ? { number, lines: Array(20).fill('text') } : undefined
          WindowBridge.emitLog({
            level: 'info',
            category: 'test',
            subcategory: 'log',
            message: `entry ${number}`,
            data,
          })
        }
      },
      [from, to] as const,
    )
  await log(1, 5000)
  await start.evaluate(() => WindowBridge.openConsole())
  const page = await window('/console')
  const toEnd = page.getByRole('button', { name: 'Scroll to bottom' })
  await expect.poll(() => lastInView(page)).toBe('entry 5000')
  await log(5001, 5300)
  await expect.poll(() => lastInView(page)).toBe('entry 5300')

  await page.getByRole('log').hover()
  await page.mouse.wheel(0, -2000)
  await toEnd.waitFor()
  const before = await lastInView(page)
  await log(5301, 5600)
  await page.getByText('entry 5600', { exact: true }).waitFor()
  expect(await lastInView(page)).toBe(before)
  await toEnd.click()
  await expect.poll(() => lastInView(page)).toBe('entry 5600')

  // Whoever opens the last entry wants to read it.
  await page.getByRole('button', { name: 'Details' }).last().click()
  await toEnd.waitFor()
  await log(5601, 5601)
  await page.getByText('entry 5601', { exact: true }).waitFor()
  expect(await lastInView(page)).toBe('entry 5600')
})

/** The message of the last entry that begins in the visible part of the log. */
function lastInView(page: Page) {
  return page.evaluate(() => {
    const bottom = document.querySelector('[role=log]')?.getBoundingClientRect().bottom ?? 0
    // The program itself logs a little after it has started.
    const messages = [...document.querySelectorAll('[role=log] b')].filter((b) => b.textContent?.startsWith('entry'))
    return messages.findLast((message) => message.getBoundingClientRect().bottom <= bottom)?.textContent
  })
}
