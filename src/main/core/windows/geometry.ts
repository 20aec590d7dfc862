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

/** Whether any part of the rectangle lies on a display. */
export function isPositionOnScreen(x: number, y: number, width: number, height: number, workAreas: Rectangle[]) {
  return workAreas.some(
    (area) => x + width > area.x && x < area.x + area.width && y + height > area.y && y < area.y + area.height,
  )
}

/** The launch and start-up windows leave a margin around them, so that they do not look maximised. */
export function startupWindowSize(workAreas: Rectangle[]): Size {
  const { width, height } = workAreas[0] ?? { width: 1520, height: 970 }
  return { width: Math.min(1440, width - 80), height: Math.min(890, height - 80) }
}
