import { create, type DescService, type MessageInitShape, type MessageShape, toBinary } from '@bufbuild/protobuf'
import { decodeResponse } from './decode-response'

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
      return decodeResponse(method.output, await WindowBridge.rpc.invoke(service.typeName, name, request))
    },
  })
}

type Calls<S extends DescService> = {
  [M in keyof S['method']]: (
    fields: MessageInitShape<S['method'][M]['input']>,
  ) => Promise<MessageShape<S['method'][M]['output']>>
}
