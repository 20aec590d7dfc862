export type Side = 'top' | 'right' | 'bottom' | 'left'

export type Box = Record<Side, number>

export const SIDE_OF_KEY: Record<string, Side | undefined> = {
  ArrowUp: 'top',
  ArrowRight: 'right',
  ArrowDown: 'bottom',
  ArrowLeft: 'left',
}

/** Finds the card that an arrow key focuses. Left and right skip empty columns. */
export function nearestBox<Item>(from: Box, side: Side, items: Iterable<Item>, boxOf: (item: Item) => Box | undefined) {
  const isUpright = side === 'top' || side === 'bottom'
  let best: Item | undefined
  let shortest = Number.POSITIVE_INFINITY
  for (const item of items) {
    const box = boxOf(item)
    if (!box) continue
    const ahead = {
      top: from.top - box.bottom,
      bottom: box.top - from.bottom,
      left: from.left - box.right,
      right: box.left - from.right,
    }[side]
    const isInLine = box.left < from.right && box.right > from.left
    if (ahead < -1 || (isUpright && !isInLine)) continue
    // The factor puts the nearest column first. Height only decides between the cards of one column.
    const distance = isUpright ? ahead : ahead * 1e4 + Math.abs(box.top - from.top)
    if (distance < shortest) [best, shortest] = [item, distance]
  }
  return best
}
