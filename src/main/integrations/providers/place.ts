import type { TrackerParams } from '@shared/issues'

export interface Place {
  /** Empty when the request names no project and no tab of one. */
  projectId: string
  projectDirectory: string
  /** The request's working directory: the one it names, its tab's worktree, or the project's. */
  directory: string
  /** The tab's own pull request. One without a page is kept by Ivra itself. */
  ownPr?: { number: number; hasPage: boolean }
}

export interface ProjectLookups {
  findTab(tabId: string): TabPlace | undefined
  findProject(projectId: string): { id: string; directory_path: string } | undefined
  /** The name of the status that a project's workflow gives to new issues. */
  readReadyStatus(projectDirectory: string): string | undefined
  /** The tracker that a project's workflow names. */
  readTracker(projectDirectory: string): Promise<TrackerParams | undefined>
}

interface TabPlace {
  repository_window_id: string
  worktree_path: string | null
  pr_number: number | null
  pr_url: string | null
}

/** Finds the project that a request is for. */
export function findPlace({ findTab, findProject }: ProjectLookups, params: TrackerParams): Place {
  const tab = params.tab_id ? findTab(params.tab_id) : undefined
  const project = findProject(params.repository_window_id || tab?.repository_window_id || '')
  const { id = '', directory_path = '' } = project ?? {}
  const ownTab = tab?.repository_window_id === id ? tab : undefined
  return {
    projectId: id,
    projectDirectory: directory_path,
    directory: params.cwd || ownTab?.worktree_path || directory_path,
    ...(ownTab?.pr_number && { ownPr: { number: ownTab.pr_number, hasPage: Boolean(ownTab.pr_url) } }),
  }
}
