import type { Side } from './tour-store'

export const TOUR_CUTOUT_RADIUS = 8
const TOUR_CUTOUT_PADDING = 6
const TOUR_TOOLTIP_GAP = 12
/** Between a tooltip and the window's edge. */
const MARGIN = 4
/** The pixels by which a tooltip may cover its target before it is placed on another side. */
const TOLERATED_OVERLAP = 32
/** Keeps the arrow off the tooltip's rounded corners. */
const ARROW_INSET = 20

export interface Size {
  width: number
  height: number
}

export interface Rect extends Size {
  top: number
  left: number
}

interface Placement {
  side: Side
  top: number
  left: number
  /** From the tooltip's left or top edge to its arrow. */
  arrowOffset: number
}

/** Undefined also for an element in a hidden pane, which stays mounted but has no size. */
export function measureElement(element: Element | null): Rect | undefined {
  const { top = 0, left = 0, width = 0, height = 0 } = element?.getBoundingClientRect() ?? {}
  return width > 0 && height > 0 ? { top, left, width, height } : undefined
}

export function padRect({ top, left, width, height }: Rect): Rect {
  const padding = TOUR_CUTOUT_PADDING
  return { top: top - padding, left: left - padding, width: width + 2 * padding, height: height + 2 * padding }
}

/** A clip path that covers everything but the targets. */
export function backdropClipPath(targets: Rect[]): string {
  const holes = targets.map((target) => roundedRectPath(padRect(target), TOUR_CUTOUT_RADIUS))
  return `path(evenodd, "M0 0H100000V100000H0Z${holes.join('')}")`
}

function roundedRectPath({ top, left, width, height }: Rect, radius: number): string {
  const [right, bottom] = [left + width, top + height]
  const arcTo = (x: number, y: number) => `A${radius} ${radius} 0 0 1 ${x} ${y}`
  return [
    `M${left + radius} ${top}H${right - radius}${arcTo(right, top + radius)}`,
    `V${bottom - radius}${arcTo(right - radius, bottom)}`,
    `H${left + radius}${arcTo(left, bottom - radius)}`,
    `V${top + radius}${arcTo(left + radius, top)}Z`,
  ].join('')
}

/** Centres the tooltip beside the target, inside the window. A board column, for one, leaves no room above or below. */
export function placeTooltip(target: Rect, tooltip: Size, window: Size, preferred: Side): Placement {
  const padded = padRect(target)
  const centerX = target.left + target.width / 2
  const centerY = target.top + target.height / 2

  function place(side: Side) {
    const centered = { top: centerY - tooltip.height / 2, left: centerX - tooltip.width / 2 }
    const wanted = {
      top: { ...centered, top: padded.top - TOUR_TOOLTIP_GAP - tooltip.height },
      bottom: { ...centered, top: padded.top + padded.height + TOUR_TOOLTIP_GAP },
      left: { ...centered, left: padded.left - TOUR_TOOLTIP_GAP - tooltip.width },
      right: { ...centered, left: padded.left + padded.width + TOUR_TOOLTIP_GAP },
    }[side]
    const top = clamp(wanted.top, MARGIN, window.height - tooltip.height - MARGIN)
    const left = clamp(wanted.left, MARGIN, window.width - tooltip.width - MARGIN)
    const isBeside = side === 'left' || side === 'right'
    const arrowOffset = isBeside
      ? clamp(centerY - top, ARROW_INSET, tooltip.height - ARROW_INSET)
      : clamp(centerX - left, ARROW_INSET, tooltip.width - ARROW_INSET)
    const overlap = Math.abs(isBeside ? left - wanted.left : top - wanted.top)
    return { placement: { side, top, left, arrowOffset }, fits: overlap <= TOLERATED_OVERLAP }
  }

  const sides: Side[] = [preferred, 'bottom', 'top', 'left', 'right']
  return (sides.map(place).find(({ fits }) => fits) ?? place(preferred)).placement
}

const clamp = (value: number, min: number, max: number) => Math.max(min, Math.min(value, max))
