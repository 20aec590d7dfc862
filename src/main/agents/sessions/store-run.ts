import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { findTab } from '@main/projects'
import { type AskedRun, type LaunchParams, parseLaunchParams } from '@shared/launch-params'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'

export interface RunStore {
  registry: ServiceRegistry
  connection: DatabaseConnection
}

export const storeRun = (store: RunStore, tabId: string, run: AskedRun) => storeLaunchParams(store, tabId, { run })

/** Replaces some of a tab's launch parameters. Never fails. */
export async function storeLaunchParams(
  { registry, connection }: RunStore,
  tabId: string,
  changed: Pick<LaunchParams, 'run' | 'isPlanMode'>,
): Promise<void> {
  const launchParams = JSON.stringify({ ...parseLaunchParams(findTab(connection, tabId)?.launch_params), ...changed })
  await callsOf(registry, RepositoryWindowService)
    .updateTabLaunchParams({ tabId, launchParams })
    .catch(() => {})
}
