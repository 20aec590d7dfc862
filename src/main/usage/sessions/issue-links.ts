import type { DatabaseConnection } from '@main/core/database/connection'
import { issueUrisOf, upsertIvraIssue } from '@main/integrations'
import { findTab } from '@main/projects'
import { linkSession } from './session-rows'

/** Registers an issue that a tab's agent has created, and counts the tab's session towards it. */
export function upsertIvraIssueAndLinkSession(
  connection: DatabaseConnection,
  { tabId, ...issue }: Parameters<typeof upsertIvraIssue>[1] & { tabId: string },
): void {
  linkSession(connection, tabId, upsertIvraIssue(connection, issue).id, 'created')
}

/** Counts the session of a tab towards the issue that was dispatched to the tab, once both are known. */
export function linkDispatchedIssue(connection: DatabaseConnection, tabId: string): void {
  const uri = findTab(connection, tabId)?.dispatched_issue_uri
  const issue = uri && connection.queryOne<{ id: string }>('SELECT id FROM ivra_issue WHERE uri = ?', uri)
  if (issue) linkSession(connection, tabId, issue.id, 'dispatch')
}

/** Counts the session of a tab towards the first issue that it has created. */
export function linkCreatedIssue(connection: DatabaseConnection, tabId: string, issueNumber: number): void {
  const tab = findTab(connection, tabId)
  if (!tab || tab.first_created_issue_number !== null) return
  const uris = issueUrisOf(tab.repository_window_id)
  const issue = connection.queryOne<{ id: string }>(
    'SELECT id FROM ivra_issue WHERE substr(uri, 1, ?) = ? AND (issue_key = ? OR issue_key LIKE ?)',
    ...[uris.length, uris, `#${issueNumber}`, `%-${issueNumber}`],
  )
  if (issue) linkSession(connection, tabId, issue.id, 'created')
}
