import type { AuthoredText, BoardItem, Issue, IssueComment, TrackerParams } from '@shared/issues'
import { parentNumberOf, uriOfCard } from '../contracts/remote-tracker-rules'
import type { AdfNode } from './adf'
import { adfToMarkdown } from './adf-to-markdown'

export const CARD_FIELDS = ['status', 'summary', 'issuetype', 'created', 'labels', 'parent']
export const ISSUE_FIELDS = [...CARD_FIELDS, 'description', 'assignee', 'reporter', 'issuelinks', 'subtasks', 'updated']

export interface JiraStatus {
  id: string
  name: string
  statusCategory?: { key: string }
}

interface JiraComment {
  id: string
  body?: AdfNode | string
  author?: JiraUser
  created: string
  updated: string
}

interface JiraUser {
  displayName: string
  accountType?: string
}

export interface CommentPage {
  comments: JiraComment[]
  total: number
}

/** Holds only the fields that were asked for. */
export interface JiraIssue {
  id: string
  key: string
  fields?: {
    summary?: string
    description?: AdfNode | string | null
    status?: JiraStatus
    assignee?: { accountId: string; displayName: string } | null
    reporter?: JiraUser | null
    labels?: string[]
    issuelinks?: { type: { name: string }; inwardIssue?: JiraIssue }[]
    parent?: JiraIssue | null
    subtasks?: JiraIssue[]
    created?: string
    updated?: string
    issuetype?: { name: string }
    comment?: CommentPage
  }
  renderedFields?: { description?: string | null }
}

export function issueNumberFromKey(key: string): number {
  return Number.parseInt(key.slice(key.lastIndexOf('-') + 1), 10)
}

export function stateOf(status: JiraStatus | undefined): Issue['state'] {
  return status?.statusCategory?.key === 'done' ? 'CLOSED' : 'OPEN'
}

export function browseUrl(siteUrl: string, key: string): string {
  return `${siteUrl}/browse/${key}`
}

export function commentUrl(siteUrl: string, key: string, commentId: string): string {
  return `${browseUrl(siteUrl, key)}?focusedCommentId=${commentId}`
}

export function toIssue(issue: JiraIssue, siteUrl: string): Issue {
  const { description, status, assignee, reporter, parent, subtasks = [], updated = '' } = issue.fields ?? {}
  const bodyHtml = issue.renderedFields?.description
  return {
    ...commonFields(issue, siteUrl),
    id: issue.id,
    body: adfToMarkdown(description),
    ...(bodyHtml && { bodyHtml }),
    state: stateOf(status),
    assignee: assignee?.displayName ?? '',
    parent_id: parent?.id ?? null,
    child_ids: subtasks.map(({ id }) => id),
    updated_at: updated,
    provider: 'jira',
    ...markOf(reporter),
  }
}

export function toBoardItem(issue: JiraIssue, siteUrl: string, params: TrackerParams): BoardItem {
  const parent = issue.fields?.parent
  return {
    ...commonFields(issue, siteUrl),
    ...uriOfCard(params, 'jira', issue.key),
    ...(parent && {
      parent_title: parent.fields?.summary ?? '',
      parent_key: parent.key,
      parent_url: browseUrl(siteUrl, parent.key),
    }),
  }
}

export function toComment(
  { id, body, author, created, updated }: JiraComment,
  siteUrl: string,
  key: string,
): IssueComment {
  const url = commentUrl(siteUrl, key, id)
  return {
    id,
    body: adfToMarkdown(body),
    author: author?.displayName ?? '',
    createdAt: created,
    updatedAt: updated,
    url,
    ...markOf(author),
  }
}

/** Customers of a service desk are the only people that Jira tells apart. */
function markOf(author: JiraUser | null | undefined): AuthoredText {
  return author?.accountType === 'customer' ? { isFromOutsider: true } : {}
}

function commonFields({ key, fields = {} }: JiraIssue, siteUrl: string) {
  const { summary = '', status, labels = [], created = '', issuetype, parent } = fields
  return {
    number: issueNumberFromKey(key),
    key,
    url: browseUrl(siteUrl, key),
    title: summary,
    status: status?.name ?? '',
    labels,
    created_at: created,
    issuetype: issuetype?.name,
    ...parentNumberOf(key, parent?.key),
  }
}
