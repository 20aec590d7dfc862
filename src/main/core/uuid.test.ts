/*
 * Makes 200 identifiers in a row and checks that they are distinct, well formed and stamped with a
 * time between two clock readings.
 */
import { expect, it } from 'vitest'
import { uuidv7 } from './uuid'

it('makes identifiers that carry their time and differ', () => {
  const before = Date.now()
  const ids = Array.from({ length: 200 }, uuidv7)
  const after = Date.now()

  expect(new Set(ids).size).toBe(ids.length)
  for (const id of ids) {
    expect(id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-7[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/)
    // Dropping the first hyphen joins 8 and 4 hex digits into the 48-bit millisecond count.
    const time = Number.parseInt(id.replace('-', '').slice(0, 12), 16)
    expect(time).toBeGreaterThanOrEqual(before)
    expect(time).toBeLessThanOrEqual(after)
  }
})
