// Requests to issue trackers, and their answers. Agents and stored data depend on these field names.

export type TrackerKind = 'github' | 'jira' | 'linear' | 'local'
export type SourceControlKind = 'github' | 'gitlab' | 'azure-devops' | 'bitbucket-cloud' | 'local'

/** Selects and configures the tracker or source control that a request is for. */
export interface TrackerParams {
  provider?: TrackerKind | SourceControlKind
  /** The GitHub login that owns the project and the repository. */
  project_owner?: string
  /** The number of the GitHub project, in digits; for Jira it stands in for `project_key`. */
  project_identifier?: string
  repo?: string
  owner_type?: 'organization' | 'user'
  status_field_id?: string
  /** Status names and the tracker's ids for them. */
  status_options?: Record<string, string>
  site?: string
  project_key?: string
  project_id?: string
  board_id?: string
  blocking_link_type?: string
  board_type?: 'kanban' | 'scrum' | 'other'
  board_url?: string
  board_jql?: string
  backlog_url?: string
  backlog_jql?: string
  team_id?: string
  team_key?: string
  uses_cycles?: 'true' | 'false'
  /** Marks the issues Ivra works on. */
  label?: string
  board_statuses?: string[]
  /** The workflow's name for the status of finished issues. */
  done_status?: string
  github_host?: string
  repository_window_id?: string
  tab_id?: string
  cwd?: string
  scm_provider?: SourceControlKind
  scm_host?: string
  scm_project_path?: string
  scm_workspace?: string
  scm_repo_slug?: string
  scm_organization?: string
  scm_project?: string
  host?: string
}

/** What somebody has written at a tracker or at a host of pull requests. */
export interface AuthoredText {
  /** The service says that the author has no part in the project. Missing for members, bots and when it is unknown. */
  isFromOutsider?: true
}

export interface Issue extends AuthoredText {
  /** The tracker's own id, which links between issues use. */
  id: string
  number: number
  key: string
  title: string
  /** Markdown. */
  body: string
  bodyHtml?: string
  state: 'OPEN' | 'CLOSED'
  /** The status name on the board; empty without one. */
  status: string
  assignee: string
  /** Lists need not tell it. Missing when nobody is assigned, and when the tracker does not know the user. */
  isAssignedToOther?: true
  labels: string[]
  url: string
  parent_id: string | null
  parent_number?: number
  child_ids: string[]
  created_at: string
  updated_at: string
  provider: TrackerKind
  issuetype?: string
}

/** One card of the task board. */
export interface BoardItem {
  number: number
  key: string
  url?: string
  ivraUri?: string
  status: string
  title: string
  issuetype?: string
  rank?: number
  created_at: string
  labels: string[]
  parent_title?: string
  parent_key?: string
  parent_number?: number
  parent_url?: string
  /** True when the tracker reported an open blocker together with the board. Missing says nothing. */
  is_blocked?: boolean
  /** Closed at a tracker where that need not change the status. */
  is_closed?: true
}

export interface DoneItem extends BoardItem {
  updated_at: string
}

export interface IssueComment extends AuthoredText {
  id: string | number
  /** Markdown. */
  body: string
  author: string
  createdAt: string
  updatedAt: string
  url: string
}

export interface PostedComment {
  id: string | number
  url: string
}

export interface OpenBlocker {
  /** 0 in another repository, Jira project or Linear team. */
  number: number
  status: string
}

export interface StatusChangeResult {
  success: boolean
  error?: string
  statusName?: string
}

export interface ConditionalStatusChangeResult {
  updated: boolean
  currentStatus: string
  error?: string
  statusName?: string
}

export interface CreatedItem {
  number: number
  /** The host's own id, which links between issues use. */
  node_id: string
  /** Empty without a web page. */
  url: string
}

export interface CreatedIssue extends CreatedItem {
  key: string
  /** Tells an agent what is different from what it asked for. */
  note?: string
}

export interface ChildIssueState {
  number: number
  state: 'OPEN' | 'CLOSED'
  title: string
}

/** Somebody whom an issue can be assigned to, or who can review. */
export interface Collaborator {
  /** Identifies the person when an issue is assigned: a login or an account's id, depending on the host. */
  id: string
  displayName: string
}

export interface TrackerProject {
  id: string
  /** 0 where the tracker does not number its projects. */
  number: number
  title: string
  url: string
}

export interface TrackerBoard {
  id: string
  name: string
  type?: string
}

export interface StatusOption {
  id: string
  name: string
  color: string
}

export interface Sprint {
  id: string
  name: string
  state: string
  startDate: string
  endDate: string
}

export type ProjectEntry = { itemId: string } | { error: string }
