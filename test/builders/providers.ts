import type { ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { bootstrapProviders, remoteProviders } from '@main/integrations'
import { createTemplateHostOpener, createWorkBaseResolver, projectLookups, type ResolveWorkBase } from '@main/projects'

/** The real providers and base resolver over a database and the accounts of a registry. */
export function connectProviders(registry: ServiceRegistry, connection: DatabaseConnection, remote = remoteProviders) {
  const resolveWorkBase: ResolveWorkBase = (directory) => resolve(directory)
  const lookups = projectLookups(connection)
  const providers = bootstrapProviders({ registry, connection, remote, lookups, resolveWorkBase })
  const resolve = createWorkBaseResolver({ connection, providers })
  return { providers, resolveWorkBase, openTemplateHost: createTemplateHostOpener(providers) }
}
