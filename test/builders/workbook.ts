import { inflateRawSync } from 'node:zlib'

/** The rows of an xlsx file's first sheet. Number cells become numbers, empty cells empty texts. */
export function readWorkbook(file: Buffer): (string | number)[][] {
  const strings = [...unzip(file, 'xl/sharedStrings.xml').matchAll(/<t[^>]*>(.*?)<\/t>/g)].map(([, text]) => text)
  return [...unzip(file, 'xl/worksheets/sheet1.xml').matchAll(/<row.*?<\/row>/g)].map(([row]) => {
    const cells: (string | number)[] = []
    for (const [, column = '', attributes, value] of row.matchAll(/<c r="([A-Z])\d+"([^>]*)><v>(.*?)<\/v>/g)) {
      const cell = attributes?.includes('t="s"') ? (strings[Number(value)] ?? '') : Number(value)
      cells[column.charCodeAt(0) - 'A'.charCodeAt(0)] = cell
    }
    return Array.from(cells, (cell) => cell ?? '')
  })
}

function unzip(file: Buffer, name: string): string {
  // The last mention of the name ends its entry in the central directory.
  const entry = file.lastIndexOf(name) - 46
  const header = file.readUInt32LE(entry + 42)
  const start = header + 30 + file.readUInt16LE(header + 26) + file.readUInt16LE(header + 28)
  const data = file.subarray(start, start + file.readUInt32LE(entry + 20))
  return String(file.readUInt16LE(entry + 10) === 0 ? data : inflateRawSync(data))
}
