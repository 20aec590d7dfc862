/*
 * Answers which build of the program is running, from values handed over at registration.
 */
import { create } from '@bufbuild/protobuf'
import { registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import { ApplicationService, GetAboutResponseSchema } from '@shared/schema/havrindel/v1/application_pb'

interface AboutValues {
  appName: string
  version: string
  buildNumber: string
  commitHash: string
  buildChannel: string
  homeDirectory: string
  isPackaged: boolean
  getSchemaVersion(): number
}

export function registerApplicationService(registry: ServiceRegistry, values: AboutValues): void {
  // The other values are copied once; the schema version stays a function, asked at each call,
  // because migrations can raise it later.
  const { getSchemaVersion, ...fixed } = values
  registerService(registry, ApplicationService, {
    getAbout: async () => create(GetAboutResponseSchema, { ...fixed, schemaVersion: getSchemaVersion() }),
  })
}
