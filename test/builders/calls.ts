import { create, type DescService, type MessageInitShape, type MessageShape } from '@bufbuild/protobuf'
import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'

export type PlainCalls<S extends DescService> = {
  [M in keyof S['method']]: (
    request?: MessageInitShape<S['method'][M]['input']>,
  ) => Promise<MessageShape<S['method'][M]['output']>>
}

/** Calls a service with plain objects: `plainCallsOf(registry, SettingsService).updateSettings({ effort: 'low' })`. */
export function plainCallsOf<S extends DescService>(registry: ServiceRegistry, service: S): PlainCalls<S> {
  const calls = callsOf(registry, service) as Record<string, (request: object) => Promise<unknown>>
  return new Proxy({} as PlainCalls<S>, {
    get: (_, name) => (request: Record<string, unknown>) => {
      const method = service.method[String(name)]
      return method && calls[method.localName]?.(create(method.input, request))
    },
  })
}
