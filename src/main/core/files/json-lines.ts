import { createReadStream } from 'node:fs'

interface JsonLine<Record> {
  /** Missing for a line that is no JSON object. */
  record?: Record
  /** The offset of the first byte after the line and its line break. */
  end: number
  /** The file's last line, when it has no line break yet. */
  isUnfinished?: true
}

const LINE_BREAK = 0x0a
/** Parsing this much takes about two milliseconds. */
const CHUNK_BYTES = 512 * 1024

/** Reads a file of JSON lines in steps, since a transcript can have hundreds of megabytes. */
export async function* readJsonLines<Record extends object>(path: string, from = 0): AsyncGenerator<JsonLine<Record>> {
  let pieces: Buffer[] = []
  let offset = from
  for await (const chunk of createReadStream(path, {
    start: from,
    highWaterMark: CHUNK_BYTES,
  }) as AsyncIterable<Buffer>) {
    let start = 0
    for (let at = chunk.indexOf(LINE_BREAK); at !== -1; at = chunk.indexOf(LINE_BREAK, start)) {
      yield { record: parse([...pieces, chunk.subarray(start, at)]), end: offset + at + 1 }
      pieces = []
      start = at + 1
    }
    if (start < chunk.length) pieces.push(chunk.subarray(start))
    offset += chunk.length
  }
  if (pieces.length > 0) yield { record: parse(pieces), end: offset, isUnfinished: true }
}

function parse<Record>(pieces: Buffer[]): Record | undefined {
  try {
    const value = JSON.parse(String(pieces.length === 1 ? pieces[0] : Buffer.concat(pieces)))
    return typeof value === 'object' && value !== null ? value : undefined
  } catch {
    return undefined
  }
}
