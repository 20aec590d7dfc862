/** Keeps the old object for each unchanged record, so that only changed ones re-render. */
export function reuseEqual<Entry extends object>(
  next: Entry[],
  known: Entry[],
  idOf: (entry: Entry) => unknown,
): Entry[] {
  const before = new Map(known.map((entry) => [idOf(entry), entry]))
  return next.map((entry) => {
    const old = before.get(idOf(entry))
    return old && isSameRecord(entry, old) ? old : entry
  })
}

export function isSameList(a: unknown[], b: unknown[]): boolean {
  return a.length === b.length && a.every((entry, index) => entry === b[index])
}

export function isSameRecord(a: object, b: object): boolean {
  const others = b as Record<string, unknown>
  const fields = Object.entries(a)
  return (
    fields.length === Object.keys(b).length &&
    fields.every(([key, value]) => {
      const other = others[key]
      return value === other || (Array.isArray(value) && Array.isArray(other) && isSameList(value, other))
    })
  )
}
