import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import { buildIvraUri, upsertIvraIssue } from '@main/integrations'
import type { TrackerParams } from '@shared/issues'
import { formatIssueKey } from '@shared/trackers'

/** Makes an issue that an agent has created known to the usage reports. */
export function rememberIssue(
  connection: DatabaseConnection,
  params: TrackerParams & { title?: unknown },
  created: unknown,
): void {
  const { provider, repository_window_id: projectId } = params
  const number = (created as { number?: number } | undefined)?.number
  if (!projectId || !provider || number === undefined) return

  const issueKey = formatIssueKey(number, params)
  try {
    upsertIvraIssue(connection, {
      issueKey,
      title: `${params.title}`,
      uri: buildIvraUri(projectId, provider, issueKey),
    })
  } catch (error) {
    logger.warn('ivra-issue', 'create-upsert', `Failed: ${(error as Error).message}`)
  }
}
