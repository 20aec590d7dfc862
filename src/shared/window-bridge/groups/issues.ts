import type {
  BoardItem,
  ChildIssueState,
  ConditionalStatusChangeResult,
  DoneItem,
  Issue,
  IssueComment,
  OpenBlocker,
  PostedComment,
  StatusChangeResult,
  TrackerParams,
} from '../../issues'
import type {
  ChangedFile,
  MergeMethod,
  MergeResult,
  PrDetails,
  PullRequestParams,
  PullRequestRef,
} from '../../pull-requests'
import { request } from '../member'

type OneIssue = TrackerParams & { issueNumber: number }
type Labelling = TrackerParams & { issue_number: number; labels: string[] }
type StatusChange = { issue_number: number; status: string; comment?: string }
type ConditionalStatusChange = { issue_number: number; expected_status: string; new_status: string }

export const issueMembers = {
  'tracker.listBoardItems': request<[params: TrackerParams], BoardItem[]>(),
  'tracker.getDoneItems': request<[params: TrackerParams & { limit: number; offset: number }], DoneItem[]>(),
  /** A missing issue fails with "__ISSUE_NOT_FOUND__:<number>:<message>". */
  'tracker.getIssue': request<[params: OneIssue], Issue>(),
  'tracker.getOpenBlockers': request<[params: OneIssue], OpenBlocker[]>(),
  'tracker.getBlockerNumbers': request<[params: OneIssue], number[]>(),
  /** Issues in the last column count as closed. */
  'tracker.getChildIssueStates': request<[params: OneIssue], ChildIssueState[]>(),
  'tracker.reorderIssue': request<[params: OneIssue & { rankBefore: number | null; rankAfter: number | null }]>(),
  'tracker.listIssueComments': request<[params: OneIssue], IssueComment[]>(),
  'tracker.postIssueComment': request<
    [params: TrackerParams & { issue_number: number; body: string }],
    PostedComment
  >(),
  'tracker.setIssueStatus': request<
    [params: TrackerParams & { items: StatusChange[] }],
    Record<string, StatusChangeResult>
  >(),
  'tracker.checkAndSetStatus': request<
    [params: TrackerParams & { items: ConditionalStatusChange[] }],
    Record<string, ConditionalStatusChangeResult>
  >(),
  'tracker.addLabel': request<[params: Labelling]>(),
  'tracker.removeLabel': request<[params: Labelling]>(),

  'tracker.findPrForIssue': request<[params: OneIssue], PullRequestRef | null>(),
  'tracker.getPrDetails': request<[params: PullRequestParams], PrDetails>(),
  'tracker.getPrDiff': request<[params: PullRequestParams], string>(),
  'tracker.mergePr': request<
    [params: PullRequestParams & { merge_method?: MergeMethod; delete_branch?: boolean; reviewed_commit?: string }],
    MergeResult
  >(),
  'tracker.getPrChangedFiles': request<[params: PullRequestParams], ChangedFile[]>(),
  'tracker.getPrFileDiff': request<[params: PullRequestParams & { file_path: string }], string>(),

  /** The names of the statuses in that role's queue. */
  'workflows.getRoleStatuses': request<[tabId: string, role: string], string[]>(),
}
