import { type DatabaseConnection, inTransaction } from '@main/core/database/connection'
import { uuidv7 } from '@main/core/uuid'
import type { BoardItem } from '@shared/issues'
import { buildIvraUri } from './issue-uri'

interface SeenIssue {
  issueKey: string
  title: string
  uri: string
  parentIssueId?: string
}

interface IvraIssueRow {
  id: string
  issue_key: string
  title: string
  uri: string
  /** Its own id, when the issue has no parent. */
  parent_issue_id: string
}

/** Inserts or updates an issue in the registry that the usage reports read. */
export function upsertIvraIssue(connection: DatabaseConnection, issue: SeenIssue): IvraIssueRow {
  const { issueKey, title, uri, parentIssueId } = issue
  const id = findIssues(connection, [uri]).get(uri)?.id ?? uuidv7()
  return connection.queryOne(
    `INSERT INTO ivra_issue (id, issue_key, title, uri, parent_issue_id) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (uri) DO UPDATE SET issue_key = excluded.issue_key, title = excluded.title,
       parent_issue_id = excluded.parent_issue_id, updated_at = datetime('now')
     RETURNING *`,
    ...[id, issueKey, title, uri, parentIssueId ?? id],
  ) as IvraIssueRow
}

/** Registers a board's issues, each linked to its parent if that is registered. */
export function upsertIvraIssues(
  connection: DatabaseConnection,
  items: BoardItem[],
  projectId: string,
  provider: string,
): void {
  const issues = items.flatMap(({ ivraUri: uri, key: issueKey, title, parent_key }) => {
    const parentUri = parent_key ? buildIvraUri(projectId, provider, parent_key) : undefined
    return uri ? [{ issueKey, title, uri, parentUri }] : []
  })
  const roots = issues.filter(({ parentUri }) => !parentUri)
  const children = issues.filter(({ parentUri }) => parentUri)
  const known = findIssues(connection, [
    ...issues.map(({ uri }) => uri),
    ...children.map(({ parentUri = '' }) => parentUri),
  ])

  inTransaction(connection, () => {
    for (const { parentUri = '', ...issue } of [...roots, ...children]) {
      const row = known.get(issue.uri)
      const parentIssueId = known.get(parentUri)?.id
      // Skip unchanged rows: boards are polled and rarely change.
      const isStored = row?.issue_key === issue.issueKey && row.title === issue.title
      if (isStored && row.parent_issue_id === (parentIssueId ?? row.id)) continue
      known.set(issue.uri, upsertIvraIssue(connection, { ...issue, parentIssueId }))
    }
  })
}

function findIssues(connection: DatabaseConnection, uris: string[]): Map<string, IvraIssueRow> {
  const sql = 'SELECT * FROM ivra_issue WHERE uri IN (SELECT value FROM json_each(?))'
  return new Map(connection.queryAll<IvraIssueRow>(sql, JSON.stringify(uris)).map((issue) => [issue.uri, issue]))
}
