/*
 * Checks where a 300 by 100 tooltip lands in a 1200 by 800 window, including its arrow.
 */
import { expect, it } from 'vitest'
import { placeTooltip } from './tour-geometry'

const button = { top: 400, left: 500, width: 100, height: 40 }
/**
 * Too tall for a tooltip above or below: the top would need 44 - 12 - 100 = -68 and is clamped to
 * 4, an overlap of 72 where 32 is tolerated.
 */
const column = { top: 50, left: 500, width: 200, height: 740 }

it.each([
  { target: button, wanted: 'bottom', placed: { side: 'bottom', top: 458, left: 400, arrowOffset: 150 } },
  { target: button, wanted: 'top', placed: { side: 'top', top: 282, left: 400, arrowOffset: 150 } },
  { target: column, wanted: 'top', placed: { side: 'left', top: 370, left: 182, arrowOffset: 50 } },
  { target: { ...button, left: 1080 }, wanted: 'top', placed: { side: 'top', top: 282, left: 896, arrowOffset: 234 } },
] as const)('keeps a tooltip that wants the $wanted of $target in the window', ({ target, wanted, placed }) => {
  expect(placeTooltip(target, { width: 300, height: 100 }, { width: 1200, height: 800 }, wanted)).toEqual(placed)
})
