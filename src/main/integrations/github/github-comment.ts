import type { IssueComment } from '@shared/issues'
import type { Authored } from './outsiders'

export interface GitHubComment extends Authored {
  id: number
  body?: string
  created_at: string
  updated_at: string
  html_url: string
}

export function toIssueComment({ id, body = '', user, created_at, updated_at, html_url }: GitHubComment): IssueComment {
  return { id, body, author: user?.login ?? '', createdAt: created_at, updatedAt: updated_at, url: html_url }
}
