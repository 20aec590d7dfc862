import type { Rectangle } from '@main/desktop/shell'

export const REPO_WINDOW_WIDTH = 1440
export const REPO_WINDOW_HEIGHT = 890

interface Size {
  width: number
  height: number
}

/** The size, cut down to the primary display's work area. */
export function clampToScreen(width: number, height: number, workAreas: Rectangle[]): Size {
  const [primary] = workAreas
  return {
    width: Math.min(width, primary?.width ?? width),
    height: Math.min(height, primary?.height ?? height),
  }
}

/**
 * Where a window can be restored: at its old place while all of it can be seen, else inside the display that shows most
 * of it. Undefined when it lies outside every display.
 */
export function placeOnScreen(window: Rectangle, workAreas: Rectangle[]): Rectangle | undefined {
  const shown = workAreas.map((area) => ({ area, size: overlapOf(window, area) }))
  const [most] = shown.filter(({ size }) => size > 0).sort((one, other) => other.size - one.size)
  if (!most) return undefined
  // It may span several displays.
  if (shown.reduce((sum, { size }) => sum + size, 0) >= window.width * window.height) return window

  const { area } = most
  const width = Math.min(window.width, area.width)
  const height = Math.min(window.height, area.height)
  const x = Math.min(Math.max(window.x, area.x), area.x + area.width - width)
  const y = Math.min(Math.max(window.y, area.y), area.y + area.height - height)
  return { x, y, width, height }
}

function overlapOf(one: Rectangle, other: Rectangle): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x)
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y)
  return Math.max(width, 0) * Math.max(height, 0)
}

/** The launch and start-up windows leave a margin around them, so that they do not look maximised. */
export function startupWindowSize(workAreas: Rectangle[]): Size {
  const { width, height } = workAreas[0] ?? { width: 1520, height: 970 }
  return { width: Math.min(1440, width - 80), height: Math.min(890, height - 80) }
}
