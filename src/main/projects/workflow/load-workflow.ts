/*
 * Looks up a project's workflow in its `.ivra` folder, afresh on each call. One function goes from
 * a tab through the database to the project's directory and returns the parsed workflow. The other
 * takes a directory and flattens the tracker part into string parameters. Both answer undefined
 * instead of throwing when the file is missing or broken.
 */
import { readFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import type { WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { objectOf } from './json-file'
import { describeDispatchLabel, parseWorkflow, WORKFLOW_FILE } from './workflow-file'

/** The workflow of the project that a tab belongs to, as it stands now; nothing when it cannot be read. */
export function resolveWorkflowConfig(connection: DatabaseConnection, tabId: string): WorkflowSchema | undefined {
  if (!connection.isOpen()) return undefined
  const project = connection.queryOne<{ directory_path: string }>(
    `SELECT directory_path FROM repositories
     JOIN repository_window_tab ON repository_window_tab.repository_window_id = repositories.id
     WHERE repository_window_tab.id = ?`,
    tabId,
  )
  if (!project) return undefined
  const path = join(project.directory_path, '.ivra', WORKFLOW_FILE)
  try {
    const workflow = parseWorkflow(readFileSync(path, 'utf8'))
    logger.debug('workflow', 'resolveConfig', `Parsed ${path} for tab ${tabId}: ${describeDispatchLabel(workflow)}`)
    return workflow
  } catch {
    // A missing file and one that `parseWorkflow` rejects look the same to the caller, and neither
    // is logged.
    return undefined
  }
}

/**
 * A workflow may hold either spelling of the type. Another value, or none, finds no entry here,
 * and `owner_type` is then left out.
 */
const OWNER_TYPES: Record<string, string> = {
  OWNER_TYPE_ORGANIZATION: 'organization',
  organization: 'organization',
  OWNER_TYPE_USER: 'user',
  user: 'user',
}

/** The tracker of a directory's workflow in the names that tracker calls use; nothing when there is none. */
export async function resolveTrackerDefaults(directory: string): Promise<Record<string, string> | undefined> {
  let tracker: Record<string, unknown>
  try {
    const workflow: unknown = JSON.parse(await readFile(join(directory, '.ivra', WORKFLOW_FILE), 'utf8'))
    tracker = objectOf(objectOf(workflow).tracker)
  } catch {
    return undefined
  }
  const [jira, linear, owner] = [objectOf(tracker.jira), objectOf(tracker.linear), objectOf(tracker.owner)]
  const parameters = {
    provider: tracker.provider,
    label: tracker.label,
    site: jira.site,
    project_key: jira.projectKey,
    team_id: linear.teamId,
    team_key: linear.teamKey,
    uses_cycles: linear.usesCycles,
    project_owner: owner.name,
    repo: tracker.repo,
    project_identifier: tracker.projectNumber,
    status_field_id: tracker.statusFieldId,
    owner_type: OWNER_TYPES[String(owner.type)],
  }
  // Drops empty values and turns the rest into strings: a `projectNumber` of 7 becomes
  // `project_identifier: '7'`. `usesCycles: false` is dropped too, so callers see it as not given.
  const given = Object.entries(parameters).flatMap(([key, value]) => (value ? [[key, String(value)]] : []))
  return given.length > 0 ? Object.fromEntries(given) : undefined
}
