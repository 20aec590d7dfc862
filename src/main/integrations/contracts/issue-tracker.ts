import type {
  BoardItem,
  ChildIssueState,
  Collaborator,
  ConditionalStatusChangeResult,
  CreatedIssue,
  DoneItem,
  Issue,
  IssueComment,
  OpenBlocker,
  PostedComment,
  ProjectEntry,
  Sprint,
  StatusChangeResult,
  StatusOption,
  TrackerBoard,
  TrackerProject,
} from '@shared/issues'

export interface StatusChange {
  issueNumber: number
  status: string
  /** Only the local tracker records it. */
  comment?: string
}

export interface ConditionalStatusChange {
  issueNumber: number
  expectedStatus: string
  newStatus: string
}

export interface NewIssueOptions {
  /** Without it, the current user is assigned where the tracker knows who that is. */
  assignees?: string[]
  labels?: string[]
  addToProject?: boolean
  issuetype?: string
  status?: string
  /** The tracker's own id of the parent. */
  parentId?: string
}

/**
 * An issue tracker, as all of Ivra uses it. Issues are named by their numbers, except in links between them, which take
 * the tracker's own ids. Answers about several issues are keyed by number.
 */
export interface IssueTrackerProvider {
  /** In board order, with and without the tracker's label. Jira and Linear give only the latest finished issues. */
  listIssuesByStatus(status: string): Promise<Issue[]>
  /** Fails with an `IssueNotFoundError` when there is no such issue. */
  getIssue(number: number): Promise<Issue>
  postIssueComment(number: number, body: string): Promise<PostedComment>
  getComment(id: string): Promise<IssueComment>
  /** Oldest first. */
  listIssueComments(number: number): Promise<IssueComment[]>
  /** A remote tracker that refuses a change says so in the issue's entry; the others go ahead. */
  setIssueStatus(changes: StatusChange[]): Promise<Record<string, StatusChangeResult>>
  /** Moves an issue only while it is still in the expected status. */
  checkAndSetStatus(changes: ConditionalStatusChange[]): Promise<Record<string, ConditionalStatusChangeResult>>
  createIssue(title: string, body: string, options?: NewIssueOptions): Promise<CreatedIssue>
  editIssue(number: number, fields: { title?: string; body?: string }): Promise<void>
  assignIssue(number: number, assignees: string[]): Promise<void>
  addLabel(number: number, labels: string[]): Promise<void>
  removeLabel(number: number, labels: string[]): Promise<void>
  /**
   * `status` is the one for finished issues. Where that alone closes an issue, as in Jira, the answer is the status that
   * the issue has afterwards. It can be another one, since an issue that is finished already stays as it is.
   */
  closeIssue(number: number, reason?: string, status?: string): Promise<string | undefined>
  /** For GitHub, where a merge closes an issue, and a new status does not open it again. */
  reopenIssue?(number: number): Promise<void>
  /** `data` is Base64. */
  uploadIssueAttachment(number: number, data: string, fileName: string, mimeType: string): Promise<{ url: string }>
  addToProject(numbers: number[]): Promise<Record<string, ProjectEntry>>
  /** Takes the ranks of the cards above and below the new place; null at an end of the column. */
  reorderIssue(number: number, rankAbove: number | null, rankBelow: number | null): Promise<void>
  /** In board order, with and without the tracker's label. */
  getBoardItems(statuses: string[]): Promise<BoardItem[]>
  /** Newest first. Only trackers whose board does not show finished issues itself have it. */
  getDoneItems?(limit: number, offset: number): Promise<DoneItem[]>
  addSubIssue(parentId: string, childId: string): Promise<void>
  /** Records that the outward issue blocks the inward one. */
  linkIssues(outwardId: string, inwardId: string): Promise<void>
  getBlockerNumbers(number: number): Promise<number[]>
  getOpenBlockers(number: number): Promise<OpenBlocker[]>
  getChildIssueStates(number: number): Promise<ChildIssueState[]>
  /** Everyone an issue can be assigned to, but the current user. */
  listCollaborators(): Promise<Collaborator[]>
  discoverProjects(): Promise<TrackerProject[]>
  discoverBoards(projectId: string): Promise<TrackerBoard[]>
  discoverStatuses(projectId: string): Promise<StatusOption[]>
  getActiveSprint(boardId: string): Promise<Sprint | null>
  assignToSprint(sprintId: string, issueKeys: string[]): Promise<void>
}

export class IssueNotFoundError extends Error {
  override readonly name = 'IssueNotFoundError'
  readonly code = 'ISSUE_NOT_FOUND'
  readonly issueNumber: number

  constructor(issueNumber: number) {
    super(`Issue ${issueNumber} not found`)
    this.issueNumber = issueNumber
  }
}
