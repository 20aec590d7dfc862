/*
 * Checks the two services of this folder through `callsOf`, so requests go directly to the
 * handlers and no bytes are encoded. Each test builds a registry of its own and registers one
 * service on it. The logger is shared by the whole module, so the second test points it at its own
 * buffer and the hook after each test takes it away again.
 */
import { create, toJson } from '@bufbuild/protobuf'
import { callsOf, ServiceRegistry } from '@main/core/calls/service-registry'
import { LogBuffer } from '@main/core/logging/log-buffer'
import { initLogger } from '@main/core/logging/logger'
import {
  ApplicationService,
  GetAboutRequestSchema,
  GetAboutResponseSchema,
} from '@shared/schema/havrindel/v1/application_pb'
import { ErrorService, LogErrorRequestSchema } from '@shared/schema/havrindel/v1/error_pb'
import { afterEach, expect, it } from 'vitest'
import { registerApplicationService } from './application-service'
import { registerErrorService } from './error-service'

afterEach(() => initLogger(undefined))

it('tells what is running, with the schema version of the moment', async () => {
  const registry = new ServiceRegistry()
  let schemaVersion = 0
  const values = {
    appName: 'Ivra',
    version: '1.2.3',
    buildNumber: '42',
    commitHash: 'abc1234',
    buildChannel: 'beta',
    homeDirectory: '/home/me',
    isPackaged: true,
  }
  registerApplicationService(registry, { ...values, getSchemaVersion: () => schemaVersion })

  // Set after the registration: a service that had read the number back then would still answer 0.
  schemaVersion = 135
  const about = await callsOf(registry, ApplicationService).getAbout(create(GetAboutRequestSchema))
  expect(toJson(GetAboutResponseSchema, about)).toEqual({ ...values, schemaVersion: 135 })
})

it('records the errors of pages', async () => {
  const registry = new ServiceRegistry()
  const log = new LogBuffer({ log() {} })
  initLogger(log)
  registerErrorService(registry, log)
  const report = callsOf(registry, ErrorService).logError

  await report(create(LogErrorRequestSchema, { message: 'boom' }))
  await report(create(LogErrorRequestSchema, { message: 'bang', stack: 'at Board', componentName: 'Board' }))

  const entry = { timestamp: expect.any(String), level: 'error', category: 'renderer' }
  // Each report leaves two entries, one appended by the service and one written through the logger
  // into the same buffer. The strict comparison also demands that the second entry has no `error`
  // key at all.
  expect(log.getEntries()).toStrictEqual([
    { ...entry, subcategory: 'ErrorBoundary', message: 'boom', error: '' },
    { ...entry, subcategory: 'unknown', message: 'boom' },
    { ...entry, subcategory: 'Board', message: 'bang', error: 'at Board' },
    { ...entry, subcategory: 'Board', message: 'bang', error: expect.stringMatching(/^at Board\n.*error-service/s) },
  ])
})
