import { join } from 'node:path'
import { create } from '@bufbuild/protobuf'
import type { DatabaseConnection } from '@main/core/database/connection'
import { pathExists, pathExistsNow } from '@main/core/files/path-exists'
import { resolveProjectPath, UnsafeProjectPathError } from '@main/core/files/project-file'
import { type Repository, RepositorySchema } from '@shared/schema/havrindel/v1/repository_window_pb'
import { isGitRepository } from './git-probe'
import { readKnownWorkflow } from './known-workflow'
import { exists } from './path-access'

/** A row of `repositories`: a project and its window. */
export interface RepositoryRow {
  id: string
  name: string
  directory_path: string
  is_open: number
  window_width: number | null
  window_height: number | null
  window_x: number | null
  window_y: number | null
  created_at: string
  last_opened_at: string | null
  vcs_username: string | null
  poll_interval_seconds: number
  worker_queue_expanded: number
  reviewer_queue_expanded: number
  activity_sidebar_visible: number
  has_ever_created_issue: number
  scm_credential_declined: number
  agents_may_merge: number
  tour_ended: number
  sidebar_width: number
  active_tab_id: string | null
  runtime_target: number
  docker_context: string | null
  container_shutdown_behavior: number
  sandbox_name: string | null
  sandbox_data_directory: string | null
  open_terminals_in_sandbox: number
  run_code_in_sandbox: number
}

export function findProject(connection: DatabaseConnection, id: string): RepositoryRow | undefined {
  return connection.queryOne<RepositoryRow>('SELECT * FROM repositories WHERE id = ?', id)
}

export function findProjectByDirectory(connection: DatabaseConnection, directory: string): RepositoryRow | undefined {
  return connection.queryOne<RepositoryRow>('SELECT * FROM repositories WHERE directory_path = ?', directory)
}

export function listProjects(connection: DatabaseConnection): RepositoryRow[] {
  return connection.queryAll<RepositoryRow>('SELECT * FROM repositories ORDER BY created_at')
}

/** Marks a project's window to be reopened, at these bounds, on the next start. */
export function saveOpenWindow(
  connection: DatabaseConnection,
  id: string,
  { width, height, x, y }: { width: number; height: number; x: number; y: number },
): void {
  connection.run(
    `UPDATE repositories SET is_open = 1, window_width = ?, window_height = ?, window_x = ?, window_y = ?,
       last_opened_at = datetime('now') WHERE id = ?`,
    ...[width, height, x, y, id],
  )
}

type Findings = Awaited<ReturnType<typeof inspectDirectory>>

/** By directory. */
const lastFindings = new Map<string, Findings | undefined>()

/**
 * Inspects the project's directory on every call. While its disk does not answer, this tells what was found before, if
 * anything: other projects must not wait for it.
 */
export async function repositoryRowToMessage(row: RepositoryRow): Promise<Repository> {
  return create(RepositorySchema, {
    id: row.id,
    name: row.name,
    directoryPath: row.directory_path,
    isOpen: row.is_open === 1,
    windowWidth: row.window_width ?? 0,
    windowHeight: row.window_height ?? 0,
    windowX: row.window_x ?? undefined,
    windowY: row.window_y ?? undefined,
    createdAt: normalizeTime(row.created_at),
    lastOpenedAt: normalizeTime(row.last_opened_at ?? ''),
    vcsUsername: row.vcs_username ?? '',
    continuousWork: true,
    pollIntervalSeconds: row.poll_interval_seconds,
    workerQueueExpanded: row.worker_queue_expanded === 1,
    reviewerQueueExpanded: row.reviewer_queue_expanded === 1,
    activitySidebarVisible: row.activity_sidebar_visible === 1,
    scmCredentialDeclined: row.scm_credential_declined === 1,
    agentsMayMerge: row.agents_may_merge === 1,
    tourEnded: row.tour_ended === 1,
    hasEverCreatedIssue: row.has_ever_created_issue === 1,
    sidebarWidth: row.sidebar_width,
    activeTabId: row.active_tab_id ?? undefined,
    runtimeTarget: row.runtime_target,
    dockerContext: row.docker_context ?? '',
    containerShutdownBehavior: row.container_shutdown_behavior,
    sandboxName: row.sandbox_name ?? '',
    sandboxDataDirectory: row.sandbox_data_directory ?? '',
    openTerminalsInSandbox: row.open_terminals_in_sandbox === 1,
    runCodeInSandbox: row.run_code_in_sandbox === 1,
    ...(await findingsOf(row.directory_path)),
  })
}

async function findingsOf(directory: string): Promise<Findings | undefined> {
  // It goes on when this call no longer waits, so that the next one knows what a slow disk has answered.
  const inspection = pathExists(directory).then(async (isThere) => {
    const findings = isThere ? await inspectDirectory(directory) : undefined
    lastFindings.set(directory, findings)
    return findings
  })
  inspection.catch(() => {})
  return (await pathExistsNow(directory)) === undefined ? lastFindings.get(directory) : inspection
}

async function inspectDirectory(directory: string) {
  // A branch that is older than the project's set-up may be checked out.
  const isKnown = readKnownWorkflow(directory) !== undefined
  const [isRepository, hasHavrindelDirectory, hasIvraDirectory, hasWorkflows] = await Promise.all([
    isGitRepository(directory),
    exists(join(directory, '.havrindel')),
    existsOrIsUnsafe(directory, '.ivra', 'folder'),
    existsOrIsUnsafe(directory, '.ivra/workflows.json', 'file'),
  ])
  return {
    directoryExists: true,
    isGitRepository: isRepository,
    hasHavrindelDirectory,
    hasIvraDirectory: hasIvraDirectory || isKnown,
    isReadyToWork: isRepository && (hasWorkflows || isKnown),
  }
}

/** An unsafe link counts as set up, so that the project opens and its synchronisation reports the link. */
async function existsOrIsUnsafe(directory: string, path: string, kind: 'file' | 'folder'): Promise<boolean> {
  try {
    return await exists(resolveProjectPath(directory, path, kind))
  } catch (error) {
    return error instanceof UnsafeProjectPathError
  }
}

/** SQLite's own timestamps are UTC without a zone. */
function normalizeTime(time: string): string {
  return time === '' || /(Z|[+-]\d\d:\d\d)$/.test(time) ? time : `${time.replace(' ', 'T')}Z`
}
