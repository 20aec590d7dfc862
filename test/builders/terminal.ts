import type { Page } from 'playwright-core'
import { expect } from 'vitest'

/** The terminal that the window shows. */
export function terminalOf(page: Page) {
  const pane = page.getByRole('region', { name: 'Terminal' })
  const text = async () =>
    (await pane.locator('.xterm-rows > div').allTextContents()).join('\n').trimEnd().replaceAll('\xa0', ' ')
  return {
    pane,
    text,
    shows: (pattern: string | RegExp) => expect.poll(text, { timeout: 60_000 }).toMatch(pattern),
    async enter(line: string) {
      await pane.locator('textarea:focus').waitFor({ state: 'attached' })
      await page.keyboard.insertText(line)
      await page.keyboard.press('Enter')
    },
  }
}

/** `page.reload()` hangs on the window's close guard. */
export async function reload(page: Page): Promise<void> {
  await Promise.all([page.waitForEvent('load'), page.evaluate('location.reload()')])
}
