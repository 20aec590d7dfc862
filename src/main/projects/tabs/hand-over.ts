import { type DatabaseConnection, inTransaction } from '@main/core/database/connection'
import type { SdkSpawnRequest } from '@shared/agent-sessions'
import { errorMessageOf } from '@shared/error-message'
import { parseLaunchParams } from '@shared/launch-params'
import { findProject } from '../records/repository-record'
import { findTab, loadSubtabs, SELECT_TABS, type TabRow } from '../records/tab-record'
import { deleteTabRow } from './delete-tab'

class ForwardWorkerTabError extends Error {
  override readonly name = 'ForwardWorkerTabError'
}

export interface HandOver {
  pickedReviewerTabId: string
  pickedReviewerName: string
  pickedReviewerSortOrder: number
  /** Empty when it had none. */
  pickedReviewerWorktreePath: string
  /** Their terminals may still run. */
  pickedReviewerSubtabIds: string[]
  capturedWorkerName: string
  capturedWorkerSortOrder: number
  capturedWorkerRoleId: string
  repositoryWindowId: string
  repositoryDirectoryPath: string
}

/**
 * Makes a worker tab that has finished its issue the tab that reviews it: it takes the place of an idle reviewer tab,
 * which is deleted, and keeps its session and worktree. Without an idle reviewer nothing changes.
 */
export function forwardWorkerTabToReviewer(
  connection: DatabaseConnection,
  callingTabId: string,
  issueNumber: number,
  commandPath: string,
): HandOver {
  try {
    return inTransaction(connection, () => handOver(connection, callingTabId, issueNumber, commandPath))
  } catch (error) {
    if (error instanceof ForwardWorkerTabError) throw error
    const reason = errorMessageOf(error)
    throw new ForwardWorkerTabError(`forward transaction failed: ${reason}`, { cause: error })
  }
}

function handOver(connection: DatabaseConnection, tabId: string, issueNumber: number, commandPath: string): HandOver {
  const worker = findTab(connection, tabId)
  if (!worker) throw new ForwardWorkerTabError('calling tab not found')
  if (worker.dispatched_issue_number !== String(issueNumber)) {
    throw new ForwardWorkerTabError('calling tab dispatch mismatch')
  }
  const reviewer = connection.queryOne<TabRow>(
    `${SELECT_TABS} WHERE tab.repository_window_id = ? AND role.name = 'reviewer'
       AND tab.session_id IS NULL AND coalesce(tab.dispatched_issue_number, '') = ''
     ORDER BY tab.sort_order`,
    worker.repository_window_id,
  )
  if (!reviewer) throw new ForwardWorkerTabError('no idle reviewer available')

  const subtabs = loadSubtabs(connection, reviewer.id)
  // First, since no two tabs of a project may have the same name.
  deleteTabRow(connection, reviewer)
  connection.run(
    `UPDATE repository_window_tab SET repository_window_tab_role_id = ?, name = ?, sort_order = ?, launch_params = ?
     WHERE id = ?`,
    reviewer.repository_window_tab_role_id,
    reviewer.name,
    reviewer.sort_order,
    withCommandPath(worker.launch_params, commandPath),
    tabId,
  )
  return {
    pickedReviewerTabId: reviewer.id,
    pickedReviewerName: reviewer.name,
    pickedReviewerSortOrder: reviewer.sort_order,
    pickedReviewerWorktreePath: reviewer.worktree_path ?? '',
    pickedReviewerSubtabIds: subtabs.map(({ id }) => id),
    capturedWorkerName: worker.name,
    capturedWorkerSortOrder: worker.sort_order,
    capturedWorkerRoleId: worker.repository_window_tab_role_id ?? '',
    repositoryWindowId: worker.repository_window_id,
    repositoryDirectoryPath: findProject(connection, worker.repository_window_id)?.directory_path ?? '',
  }
}

/** A tab's stored launch parameters with another command for its running agent. Unreadable ones are replaced. */
export function withCommandPath(
  launchParams: string | null,
  commandPath: string,
  others: Pick<SdkSpawnRequest, 'isChosenByAgent'> = {},
): string {
  const run = { id: '', ...parseLaunchParams(launchParams).run, state: 'forwarded' }
  try {
    return JSON.stringify({ ...JSON.parse(launchParams ?? ''), commandPath, ...others, run })
  } catch {
    return JSON.stringify({ commandPath, ...others, run })
  }
}
