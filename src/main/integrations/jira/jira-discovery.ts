import type { Sprint, StatusOption, TrackerBoard, TrackerProject } from '@shared/issues'
import { hasStatus } from '../http/api-error'
import { pathSegment } from '../http/path-segment'
import type { JiraApiClient } from './jira-api-client'
import { browseUrl, type JiraStatus } from './jira-issue'

/** By status category, which the two endpoints for statuses name differently. */
const STATUS_COLORS: Record<string, string> = {
  IN_PROGRESS: '#f59e0b',
  indeterminate: '#f59e0b',
  DONE: '#22c55e',
  done: '#22c55e',
}

interface Page<T> {
  values: T[]
  isLast?: boolean
}

async function readPages<T>(read: (startAt: number) => Promise<Page<T>>): Promise<T[]> {
  const all: T[] = []
  for (;;) {
    const { values, isLast = true } = await read(all.length)
    all.push(...values)
    if (isLast || values.length === 0) return all
  }
}

export async function listProjects(api: JiraApiClient): Promise<TrackerProject[]> {
  type Project = { id: string; key: string; name: string }
  const projects = await readPages((startAt) =>
    api.rest<Page<Project>>('/project/search', { query: { maxResults: 50, orderBy: 'name', startAt } }),
  )
  return projects.map(({ id, key, name }) => ({
    id,
    number: Number(id),
    title: `${key}: ${name}`,
    url: browseUrl(api.siteUrl, key),
  }))
}

export async function listBoards(api: JiraApiClient, projectKeyOrId: string): Promise<TrackerBoard[]> {
  type Board = { id: number; name: string; type: string }
  const boards = await readPages((startAt) =>
    api.agile<Page<Board>>('/board', { query: { projectKeyOrId, maxResults: 50, startAt } }),
  )
  return boards.map(({ id, name, type }) => ({ id: `${id}`, name: `${name} (${type})`, type }))
}

export async function listStatuses(api: JiraApiClient, projectId: string): Promise<StatusOption[]> {
  const toOption = (id: string, name: string, category = '') => ({
    id,
    name,
    color: STATUS_COLORS[category] ?? '#6b7280',
  })
  try {
    type Status = { id: string; name: string; statusCategory: string }
    const { values } = await api.rest<Page<Status>>('/statuses/search', { query: { projectId } })
    return values.map(({ id, name, statusCategory }) => toOption(id, name, statusCategory))
  } catch (error) {
    // Only administrators may search statuses; Jira refuses others with 401 too.
    if (!hasStatus(error, 400, 401, 403, 404)) throw error
    const issueTypes = await api.rest<{ statuses: JiraStatus[] }[]>(`/project/${pathSegment(projectId)}/statuses`)
    const distinct = new Map(issueTypes.flatMap(({ statuses }) => statuses).map((status) => [status.id, status]))
    return [...distinct.values()].map(({ id, name, statusCategory }) => toOption(id, name, statusCategory?.key))
  }
}

export async function findActiveSprint(api: JiraApiClient, boardId: string): Promise<Sprint | null> {
  type JiraSprint = { id: number; name: string; state: string; startDate?: string; endDate?: string }
  const { values } = await api.agile<Page<JiraSprint>>(`/board/${pathSegment(boardId)}/sprint?state=active`)
  if (!values[0]) return null
  const { id, name, state, startDate = '', endDate = '' } = values[0]
  return { id: `${id}`, name, state, startDate, endDate }
}
