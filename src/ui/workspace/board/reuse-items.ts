import type { BoardItem } from '@shared/issues'

/** The fetched cards, with those as they were that have not changed: only the others need drawing again. */
export function reuseItems<Item extends BoardItem>(fetched: Item[], known: Item[]): Item[] {
  const byNumber = new Map(known.map((item) => [item.number, item]))
  return fetched.map((item) => {
    const before = byNumber.get(item.number)
    return before && isSame(before, item) ? before : item
  })
}

function isSame(a: BoardItem, b: BoardItem): boolean {
  const keys = Object.keys(b) as (keyof BoardItem)[]
  return (
    keys.length === Object.keys(a).length &&
    keys.every((key) => a[key] === b[key] || (key === 'labels' && isSameList(a.labels, b.labels)))
  )
}

function isSameList(a: string[], b: string[]): boolean {
  return a.length === b.length && a.every((text, index) => text === b[index])
}
