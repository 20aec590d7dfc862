import { setImmediate } from 'node:timers/promises'
import {
  create,
  type DescMessage,
  type DescService,
  fromBinary,
  type MessageInitShape,
  type MessageShape,
  toBinary,
} from '@bufbuild/protobuf'
import { configureTextEncoding, getTextEncoding } from '@bufbuild/protobuf/wire'

// TextEncoder allocates a buffer of its own for each text, which slows the encoding of long lists.
configureTextEncoding({ ...getTextEncoding(), encodeUtf8: (text) => Buffer.from(text) })

type Handler = (request: never) => Promise<unknown>

interface MethodEntry {
  inputSchema: DescMessage
  outputSchema: DescMessage
  handler: Handler
}

/** The one method table behind every structured call, from windows and from inside the main process. */
export class ServiceRegistry {
  readonly #methods = new Map<string, MethodEntry>()

  /** A second registration of the same method replaces the first. */
  registerMethod<I extends DescMessage, O extends DescMessage>(
    typeName: string,
    methodName: string,
    inputSchema: I,
    outputSchema: O,
    handler: (request: MessageShape<I>) => Promise<MessageShape<O>>,
  ): void {
    this.#methods.set(`${typeName}/${methodName}`, { inputSchema, outputSchema, handler: handler as Handler })
  }

  getMethod(typeName: string, methodName: string): MethodEntry {
    const entry = this.#methods.get(`${typeName}/${methodName}`)
    if (!entry) throw new Error(`Service method not found: ${typeName}/${methodName}`)
    return entry
  }

  async handleBytes(typeName: string, methodName: string, requestBytes: Uint8Array): Promise<Uint8Array> {
    const { inputSchema, outputSchema, handler } = this.getMethod(typeName, methodName)
    const response = await handler(fromBinary(inputSchema, requestBytes) as never)
    return encodeInSteps(outputSchema, response as MessageShape<DescMessage>)
  }

  async callDirect(typeName: string, methodName: string, request: object): Promise<unknown> {
    return this.getMethod(typeName, methodName).handler(request as never)
  }
}

const LIST_ITEMS_PER_STEP = 500

/** Lets other work run while a long list is encoded. Protobuf reads concatenated messages as one, joining their lists. */
async function encodeInSteps(schema: DescMessage, message: Record<string, unknown>): Promise<Uint8Array> {
  const itemsOf = (name: string) => message[name] as unknown[]
  const name = schema.fields.find(
    ({ fieldKind, localName }) => fieldKind === 'list' && itemsOf(localName)?.length > LIST_ITEMS_PER_STEP,
  )?.localName
  if (!name) return toBinary(schema, message as MessageShape<DescMessage>)

  const items = [...itemsOf(name)]
  const pieces = [toBinary(schema, { ...(message as MessageShape<DescMessage>), [name]: [] })]
  for (let start = 0; start < items.length; start += LIST_ITEMS_PER_STEP) {
    await setImmediate()
    pieces.push(toBinary(schema, { ...create(schema), [name]: items.slice(start, start + LIST_ITEMS_PER_STEP) }))
  }
  return new Uint8Array(Buffer.concat(pieces))
}

type Implementation<S extends DescService> = {
  [M in keyof S['method']]?: (
    request: MessageShape<S['method'][M]['input']>,
  ) => Promise<MessageShape<S['method'][M]['output']>>
}

/** Registers the methods of a service that `methods` answers; the others stay unknown. */
export function registerService<S extends DescService>(
  registry: ServiceRegistry,
  service: S,
  methods: Implementation<S>,
): void {
  for (const [name, handler] of Object.entries(methods)) {
    const method = service.method[name]
    if (!method || !handler) continue
    registry.registerMethod(service.typeName, name, method.input, method.output, handler as never)
  }
}

/** A typed in-process caller of one service: `callsOf(registry, SettingsService).getSettings({…})`. */
export function callsOf<S extends DescService>(registry: ServiceRegistry, service: S): Calls<S> {
  return new Proxy({} as Calls<S>, {
    get: (_, name) => (request: Record<string, unknown>) => {
      const method = service.method[String(name)]
      return method && registry.callDirect(service.typeName, method.localName, create(method.input, request))
    },
  })
}

type Calls<S extends DescService> = {
  [M in keyof S['method']]: (
    request?: MessageInitShape<S['method'][M]['input']>,
  ) => Promise<MessageShape<S['method'][M]['output']>>
}
