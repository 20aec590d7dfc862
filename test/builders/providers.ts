import type { ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { bootstrapProviders, remoteProviders } from '@main/integrations'
import { createTemplateHostOpener, createWorkBaseResolver, projectLookups } from '@main/projects'

/** The real providers and base resolver over a database and the accounts of a registry. */
export function connectProviders(registry: ServiceRegistry, connection: DatabaseConnection, remote = remoteProviders) {
  const providers = bootstrapProviders({ registry, connection, remote, lookups: projectLookups(connection) })
  return {
    providers,
    resolveWorkBase: createWorkBaseResolver({ connection, providers }),
    openTemplateHost: createTemplateHostOpener(providers),
  }
}
