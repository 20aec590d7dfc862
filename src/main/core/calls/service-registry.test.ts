/*
 * Checks the method table through both of its entrances, encoded bytes and direct messages, with
 * the failure log wrapped around it. Every test gets a new registry and an empty list of entries.
 * The wrapping comes before any registration, which works because a handler is looked up only when
 * it is called. The last test makes a plain registry of its own, as it is about encoding alone.
 */
import { create, fromBinary, toBinary } from '@bufbuild/protobuf'
import type { LogEntry } from '@shared/log-entry'
import {
  ApplicationService,
  GetAboutRequestSchema,
  GetAboutResponseSchema,
} from '@shared/schema/havrindel/v1/application_pb'
import { ClaudeCostService } from '@shared/schema/havrindel/v1/claude_cost_pb'
import { ErrorService, LogErrorRequestSchema, LogErrorResponseSchema } from '@shared/schema/havrindel/v1/error_pb'
import { beforeEach, expect, it } from 'vitest'
import { interceptRegistry } from './failure-log'
import { callsOf, registerService, ServiceRegistry } from './service-registry'

let registry: ServiceRegistry
let entries: LogEntry[]
beforeEach(() => {
  registry = new ServiceRegistry()
  entries = []
  interceptRegistry(registry, { append: (entry) => entries.push(entry) })
})

it('answers windows in bytes and the main process with the message itself', async () => {
  const seen: unknown[] = []
  // Rejects every call, so the calls below succeed only if the second registration has replaced
  // it.
  registerService(registry, ErrorService, { logError: async () => Promise.reject(new Error('replaced below')) })
  registerService(registry, ErrorService, {
    logError: async (request) => {
      seen.push(request)
      return create(LogErrorResponseSchema)
    },
  })
  registerService(registry, ApplicationService, {
    getAbout: async () => create(GetAboutResponseSchema, { appName: 'Ivra' }),
  })

  const request = create(LogErrorRequestSchema, { message: 'boom' })
  await callsOf(registry, ErrorService).logError(request)
  await registry.handleBytes(ErrorService.typeName, 'logError', toBinary(LogErrorRequestSchema, request))
  // `create` returns a message that already has the right type as it is, so the direct call hands
  // over the same object. The byte path decodes a new one, which can only be equal.
  expect(seen[0]).toBe(request)
  expect(seen[1]).toEqual(request)

  // Zero bytes are a valid encoding of a message whose fields are all unset.
  const bytes = await registry.handleBytes('havrindel.v1.ApplicationService', 'getAbout', new Uint8Array())
  expect(fromBinary(GetAboutResponseSchema, bytes).appName).toBe('Ivra')
  expect(entries).toEqual([])
})

it('logs every failure and passes it on', async () => {
  // Made before the service is registered, since the caller looks the method up at each call.
  const calls = callsOf(registry, ApplicationService)
  const failure = new Error('no disk')
  registerService(registry, ApplicationService, { getAbout: () => Promise.reject(failure) })
  registerService(registry, ErrorService, {
    logError: async () => {
      await calls.getAbout(create(GetAboutRequestSchema))
      return create(LogErrorResponseSchema)
    },
  })

  // The inner call fails first, so its entry comes before that of the method that made it.
  await expect(callsOf(registry, ErrorService).logError(create(LogErrorRequestSchema))).rejects.toBe(failure)
  await expect(registry.handleBytes('a.Service', 'missing', new Uint8Array())).rejects.toThrow(
    /^Service method not found: a.Service\/missing$/,
  )

  const entry = (method: string, error: string) => ({
    timestamp: expect.any(String),
    level: 'error',
    category: 'rpc',
    subcategory: method,
    message: `${method} failed`,
    durationMs: expect.any(Number),
    error: expect.stringContaining(error),
  })
  expect(entries).toEqual([
    entry('havrindel.v1.ApplicationService/getAbout', 'no disk\nError: no disk\n'),
    entry('havrindel.v1.ErrorService/logError', 'no disk\n'),
    entry('a.Service/missing', 'Service method not found'),
  ])
})

it('encodes a response with a long list completely and in order', async () => {
  const { input, output, localName } = ClaudeCostService.method.queryUsageSummary
  // With 500 items per step, 1201 rows are encoded as 500, 500 and 201, after a piece that holds
  // the other fields and no rows. The numbered keys would show a row that is lost, doubled or out
  // of place.
  const rows = Array.from({ length: 1201 }, (_, index) => ({ groupKey: `${index}` }))
  const response = create(output, { rows, totalMergedPrs: 3 })
  const registry = new ServiceRegistry()
  registry.registerMethod(ClaudeCostService.typeName, localName, input, output, async () => response)

  const bytes = await registry.handleBytes(ClaudeCostService.typeName, localName, new Uint8Array())

  expect(fromBinary(output, bytes)).toEqual(response)
})
