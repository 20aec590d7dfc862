import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'

const picture = readFileSync(join(import.meta.dirname, '../../src/ui/shell/icons/icon-32.png')).toString('base64')

/** Pastes a picture called "shot.png" into the focused element. */
export function pastePicture(page: Page) {
  return page.evaluate(`{
    const bytes = Uint8Array.from(atob('${picture}'), (character) => character.charCodeAt(0))
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([bytes], 'shot.png', { type: 'image/png' }))
    document.activeElement.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }`)
}
