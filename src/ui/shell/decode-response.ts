import {
  create,
  type DescField,
  type DescMessage,
  fromBinary,
  type MessageShape,
  mergeFromBinary,
  ScalarType,
} from '@bufbuild/protobuf'
import { BinaryReader } from '@bufbuild/protobuf/wire'

const LONG_RESPONSE_BYTES = 32 * 1024
const NOT_ASCII = /[\u0080-\uffff]/

/**
 * Gives the same as `fromBinary`. In a long response, lists of rows that hold only texts and numbers are read without
 * the library's reflection, which takes several frames for a few thousand rows.
 */
export function decodeResponse<Schema extends DescMessage>(schema: Schema, bytes: Uint8Array): MessageShape<Schema> {
  if (bytes.length < LONG_RESPONSE_BYTES) return fromBinary(schema, bytes)
  const reader = new BinaryReader(bytes)
  const scalarReaders = createScalarReaders(reader, bytes)
  const message = create(schema)
  const rowAdders = new Map<number, () => void>()
  for (const field of schema.fields) {
    if (field.fieldKind !== 'list' || field.listKind !== 'message') continue
    const readRow = createRowReader(field.message, reader, scalarReaders)
    const rows = Reflect.get(message, field.localName) as object[]
    if (readRow) rowAdders.set(field.number, () => rows.push(readRow()))
  }
  if (rowAdders.size === 0) return fromBinary(schema, bytes)

  while (reader.pos < reader.len) {
    const start = reader.pos
    const [number, wireType] = reader.tag()
    const addRow = rowAdders.get(number)
    if (addRow) addRow()
    else {
      reader.skip(wireType, number)
      mergeFromBinary(schema, message, bytes.subarray(start, reader.pos))
    }
  }
  return message
}

type ScalarReaders = Partial<Record<ScalarType, () => unknown>>

function createScalarReaders(reader: BinaryReader, bytes: Uint8Array): ScalarReaders {
  // Each call of the browser's TextDecoder is slow, so ASCII texts are cut from one string with a character per byte.
  let characters: string | undefined
  return {
    [ScalarType.INT32]: () => reader.int32(),
    [ScalarType.INT64]: () => reader.int64(),
    [ScalarType.DOUBLE]: () => reader.double(),
    [ScalarType.STRING]() {
      const lengthAt = reader.pos
      const end = reader.uint32() + reader.pos
      characters ??= new TextDecoder('latin1').decode(bytes)
      const text = characters.slice(reader.pos, end)
      const isAscii = !NOT_ASCII.test(text)
      reader.pos = isAscii ? end : lengthAt
      return isAscii ? text : reader.string()
    },
  }
}

/** Undefined for a row that has a field of another kind. */
function createRowReader(schema: DescMessage, reader: BinaryReader, scalarReaders: ScalarReaders) {
  const readerOf = (field: DescField) =>
    field.fieldKind === 'scalar' && !field.oneof && !field.longAsString ? scalarReaders[field.scalar] : undefined
  const columns: { name: string; read(): unknown }[] = []
  for (const field of schema.fields) {
    const read = readerOf(field)
    if (!read) return undefined
    columns[field.number] = { name: field.localName, read }
  }
  const emptyRow = create(schema)
  return () => {
    const end = reader.uint32() + reader.pos
    const row: Record<string, unknown> = { ...emptyRow }
    while (reader.pos < end) {
      const tag = reader.uint32()
      const column = columns[tag >>> 3]
      if (column) row[column.name] = column.read()
      else reader.skip(tag & 7, tag >>> 3)
    }
    return row
  }
}
