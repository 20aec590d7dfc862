import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { findTab } from '@main/projects'
import { type AskedRun, parseLaunchParams } from '@shared/launch-params'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'

export interface RunStore {
  registry: ServiceRegistry
  connection: DatabaseConnection
}

/** Replaces the run in a tab's launch parameters and keeps the others. Never fails. */
export async function storeRun({ registry, connection }: RunStore, tabId: string, run: AskedRun): Promise<void> {
  const launchParams = JSON.stringify({ ...parseLaunchParams(findTab(connection, tabId)?.launch_params), run })
  await callsOf(registry, RepositoryWindowService)
    .updateTabLaunchParams({ tabId, launchParams })
    .catch(() => {})
}
