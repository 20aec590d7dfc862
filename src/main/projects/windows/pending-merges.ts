import type { DatabaseConnection } from '@main/core/database/connection'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { deleteAppState, listAppState, setAppState } from '../records/app-state'

const keyOf = (projectId: string, prNumber: number | '') => `pending-merge:${projectId}:${prNumber}`

/** Stores the merges that a window has begun, until it has also moved their issues. */
export function registerPendingMerges(endpoint: WindowEndpoint, connection: DatabaseConnection): void {
  endpoint.handle('pr.addPendingMerge', (_window, projectId, merge) =>
    setAppState(connection, keyOf(projectId, merge.prNumber), JSON.stringify(merge)),
  )
  endpoint.handle('pr.removePendingMerge', (_window, projectId, prNumber) =>
    deleteAppState(connection, keyOf(projectId, prNumber)),
  )
  endpoint.handle('pr.listPendingMerges', (_window, projectId) =>
    listAppState(connection, keyOf(projectId, '')).map(({ value }) => JSON.parse(value)),
  )
}
