import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Rectangle } from './shell'

export interface FirstWindowLook {
  backgroundColor: string
  systemDark: boolean
  bounds?: Rectangle
}

const DEFAULT_LOOK: FirstWindowLook = { backgroundColor: '#f7f8fa', systemDark: false }

/** Whether the application is dark on a light desktop. */
export const isDarkOnLight = ({ backgroundColor, systemDark }: FirstWindowLook): boolean => {
  const brightness = (backgroundColor.match(/[\da-f]{2}/gi) ?? []).reduce(
    (sum, hex) => sum + Number.parseInt(hex, 16),
    0,
  )
  return !systemDark && brightness < 384
}

/**
 * Remembers the look of the first window. The browser opens it before the settings can be read, and a later change of
 * its colour or place would be seen as a flash.
 */
export class FirstWindowMemory {
  readonly #file: string
  #look: FirstWindowLook

  constructor(folder: string) {
    this.#file = join(folder, 'first-window.json')
    this.#look = { ...DEFAULT_LOOK, ...readLook(this.#file) }
  }

  get look(): FirstWindowLook {
    return this.#look
  }

  remember(change: Partial<FirstWindowLook>) {
    const before = JSON.stringify(this.#look)
    this.#look = { ...this.#look, ...change }
    const now = JSON.stringify(this.#look)
    if (now === before) return
    try {
      writeFileSync(this.#file, now)
    } catch {
      // The next start shows a flash, no more.
    }
  }
}

function readLook(file: string): Partial<FirstWindowLook> {
  try {
    const { backgroundColor, systemDark, bounds } = JSON.parse(readFileSync(file, 'utf8'))
    return {
      systemDark: systemDark === true,
      ...(/^#[\da-f]{6}$/i.test(backgroundColor) && { backgroundColor }),
      ...(isRectangle(bounds) && { bounds }),
    }
  } catch {
    return {}
  }
}

function isRectangle(value: Partial<Rectangle> | undefined): value is Rectangle {
  return [value?.x, value?.y, value?.width, value?.height].every(Number.isInteger)
}
