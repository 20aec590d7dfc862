import {
  create,
  type DescService,
  fromBinary,
  type MessageInitShape,
  type MessageShape,
  toBinary,
} from '@bufbuild/protobuf'
import { configureTextEncoding, getTextEncoding } from '@bufbuild/protobuf/wire'

const MAX_SHORT_TEXT_BYTES = 128

const textEncoding = getTextEncoding()
// Each call of the browser's TextDecoder is slow, and a long list holds tens of thousands of short texts.
configureTextEncoding({
  ...textEncoding,
  decodeUtf8: (bytes, strict) =>
    isShortAscii(bytes) ? Reflect.apply(String.fromCharCode, null, bytes) : textEncoding.decodeUtf8(bytes, strict),
})

/**
 * A typed caller of one service of the main process: `callsOf(LegalService).getLegalDocuments({})`. A failing call
 * rejects with the main process's message unchanged.
 */
export function callsOf<S extends DescService>(service: S): Calls<S> {
  return new Proxy({} as Calls<S>, {
    get: (_, name: string) => async (fields: Record<string, unknown>) => {
      const method = service.method[name]
      if (!method) throw new Error(`${service.typeName} has no method ${name}`)
      const request = toBinary(method.input, create(method.input, fields))
      return fromBinary(method.output, await WindowBridge.rpc.invoke(service.typeName, name, request))
    },
  })
}

function isShortAscii(bytes: Uint8Array): boolean {
  if (bytes.length > MAX_SHORT_TEXT_BYTES) return false
  for (let at = 0; at < bytes.length; at++) if ((bytes[at] ?? 0) > 0x7f) return false
  return true
}

type Calls<S extends DescService> = {
  [M in keyof S['method']]: (
    fields: MessageInitShape<S['method'][M]['input']>,
  ) => Promise<MessageShape<S['method'][M]['output']>>
}
