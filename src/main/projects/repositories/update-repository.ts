import type { DatabaseConnection } from '@main/core/database/connection'
import type { UpdateRepositoryRequest } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { ProjectSandboxes } from '../project-sandboxes'
import { changeRow, flag } from '../records/change-row'
import { findProject, type RepositoryRow } from '../records/repository-record'
import { MAX_NAME_LENGTH } from './create-repository'

export type ReconcileSandbox = ProjectSandboxes['reconcileSandbox']

const SANDBOX_COLUMNS = ['runtime_target', 'sandbox_name', 'sandbox_data_directory'] as const

export function updateRepository(
  connection: DatabaseConnection,
  request: UpdateRepositoryRequest,
  reconcileSandbox: ReconcileSandbox,
): RepositoryRow | undefined {
  const before = findProject(connection, request.id)
  changeRow(connection, 'repositories', request.id, {
    name: request.name?.slice(0, MAX_NAME_LENGTH) || undefined,
    vcs_username: request.vcsUsername ? request.vcsUsername.trim() : undefined,
    continuous_work: flag(request.continuousWork),
    poll_interval_seconds: request.pollIntervalSeconds,
    worker_queue_expanded: flag(request.workerQueueExpanded),
    reviewer_queue_expanded: flag(request.reviewerQueueExpanded),
    activity_sidebar_visible: flag(request.activitySidebarVisible),
    scm_credential_declined: flag(request.scmCredentialDeclined),
    agents_may_merge: flag(request.agentsMayMerge),
    tour_ended: flag(request.tourEnded),
    has_ever_created_issue: flag(request.hasEverCreatedIssue),
    sidebar_width: request.sidebarWidth && request.sidebarWidth > 0 ? request.sidebarWidth : undefined,
    runtime_target: request.runtimeTarget,
    docker_context: request.dockerContext,
    container_shutdown_behavior: request.containerShutdownBehavior,
    sandbox_name: request.sandboxName,
    sandbox_data_directory: request.sandboxDataDirectory,
    open_terminals_in_sandbox: flag(request.openTerminalsInSandbox),
    run_code_in_sandbox: flag(request.runCodeInSandbox),
  })
  const project = findProject(connection, request.id)
  if (before && project && SANDBOX_COLUMNS.some((column) => before[column] !== project[column])) {
    reconcileSandbox(project)
  }
  return project
}
