export const PAGE_SIZE = 100

/** The entries of a list whose pages are counted from 1. A page is requested only when its entries are needed. */
export async function* entriesOfPages<T>(readPage: (page: number) => Promise<T[]>): AsyncGenerator<T> {
  for (let page = 1; ; page++) {
    const entries = await readPage(page)
    yield* entries
    if (entries.length < PAGE_SIZE) return
  }
}

export async function readAll<T>(entries: AsyncIterable<T>): Promise<T[]> {
  const all: T[] = []
  for await (const entry of entries) all.push(entry)
  return all
}
