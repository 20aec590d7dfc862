import type { TrackerKind, TrackerParams } from './issues'

export type RemoteTrackerKind = Exclude<TrackerKind, 'local'>

interface Tracker {
  name: string
  /** "PROJ" where issues have keys such as "PROJ-12"; undefined where they have only numbers. */
  keyPrefix(params: TrackerParams): string | undefined
  /** The addresses of the tracker's web pages; undefined without pages, or while `params` are incomplete. */
  pages(params: TrackerParams): { board: string; issue(number: number): string } | undefined
}

export const GITHUB_HOST = 'github.com'

/**
 * The compiler asks for most of what a new kind needs. A search for "linear" and "team_key" finds the rest: its settings
 * in the workflow file, what agents are told about it, and texts that name all trackers.
 */
export const TRACKERS: Record<TrackerKind, Tracker> = {
  github: {
    name: 'GitHub',
    keyPrefix: () => undefined,
    pages({ project_owner, repo, github_host = GITHUB_HOST }) {
      if (!project_owner || !repo) return undefined
      const board = `https://${github_host}/${project_owner}/${repo}/issues`
      return { board, issue: (number) => `${board}/${number}` }
    },
  },
  jira: {
    name: 'Jira',
    keyPrefix: ({ project_key }) => project_key,
    pages({ site, project_key, board_id }) {
      if (!site || !project_key) return undefined
      const project = `https://${site}/jira/software/projects/${project_key}`
      return {
        board: board_id ? `${project}/boards/${board_id}` : project,
        issue: (number) => `https://${site}/browse/${project_key}-${number}`,
      }
    },
  },
  linear: {
    name: 'Linear',
    keyPrefix: ({ team_key }) => team_key,
    pages({ team_key }) {
      if (!team_key) return undefined
      return {
        board: `https://linear.app/team/${team_key}`,
        issue: (number) => `https://linear.app/issue/${team_key}-${number}`,
      }
    },
  },
  local: { name: 'Local tracker', keyPrefix: () => undefined, pages: () => undefined },
}

/** Workflow files and agents' requests can name a tracker that Ivra does not know. */
export function findTracker(kind: string | null | undefined): Tracker | undefined {
  return Object.hasOwn(TRACKERS, kind ?? '') ? TRACKERS[kind as TrackerKind] : undefined
}

export function isRemoteTracker(kind: string | null | undefined): kind is RemoteTrackerKind {
  return kind !== 'local' && findTracker(kind) !== undefined
}

export const REMOTE_TRACKERS = Object.keys(TRACKERS).filter(isRemoteTracker)

export function keyPrefixOf(params: TrackerParams | null): string | undefined {
  return findTracker(params?.provider)?.keyPrefix(params ?? {})
}

export function trackerPages(params: TrackerParams | null) {
  return findTracker(params?.provider)?.pages(params ?? {})
}

/** "PROJ-12" on Jira and Linear, otherwise "#12". Usage records are stored under it. */
export function formatIssueKey(issueNumber: number, params: TrackerParams | null): string {
  const prefix = keyPrefixOf(params)
  return prefix ? `${prefix}-${issueNumber}` : `#${issueNumber}`
}
