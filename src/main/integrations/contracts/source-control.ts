import type { Collaborator, CreatedItem, IssueComment, PostedComment, SourceControlKind } from '@shared/issues'
import type {
  ChangedFile,
  MergeMethod,
  MergeResult,
  PrDetails,
  PrListItem,
  PrReviewEvent,
  ReviewComment,
} from '@shared/pull-requests'

export interface NewReviewComment {
  prNumber: number
  commitSha: string
  path: string
  /** On the new side of the diff. */
  line: number
  /** The first line, when the comment is on several. */
  startLine?: number
  body: string
}

export interface CreatedPr extends CreatedItem {
  /** Tells an agent what is different from what it asked for. */
  note?: string
}

export interface PrFilter {
  state?: 'open' | 'closed' | 'all'
  base?: string
  /** A branch, or a pattern in which "*" stands for any text. */
  head?: string
  /** For texts that agents read. The host is asked about the authors, who can be hundreds. */
  marksOutsiders?: boolean
}

export interface FileToCommit {
  /** Relative to the repository's root. */
  path: string
  content: string
}

/** The arguments of `commitFiles`. */
export interface NewCommit {
  branch: string
  baseBranch: string
  files: FileToCommit[]
  message: string
}

/** A host of pull requests, as all of Ivra uses it. */
export interface SourceControlProvider {
  readonly providerName: SourceControlKind
  getCredentialUsername(): Promise<string>
  getPrDetails(prNumber: number): Promise<PrDetails>
  postPrReviewComment(comment: NewReviewComment): Promise<PostedComment>
  listPrComments(prNumber: number): Promise<{ comments: IssueComment[]; reviewComments: ReviewComment[] }>
  createPr(title: string, head: string, base: string, body: string, draft?: boolean): Promise<CreatedPr>
  getPrDiff(prNumber: number): Promise<string>
  submitPrReview(prNumber: number, event: PrReviewEvent, body: string): Promise<{ id: string | number }>
  /**
   * Refuses when the pull request no longer ends with `reviewedCommit`. Any other refused merge is an answer on GitLab
   * and locally; the other hosts refuse with a failure status, which throws.
   */
  mergePr(prNumber: number, method?: MergeMethod, deleteBranch?: boolean, reviewedCommit?: string): Promise<MergeResult>
  listPrs(filter?: PrFilter): Promise<PrListItem[]>
  editPr(prNumber: number, fields: { title?: string; body?: string }): Promise<void>
  /** Everyone who can review, but the current user. */
  listReviewers(): Promise<Collaborator[]>
  /** Commits through the host, on a branch that begins at `baseBranch` when it is new. */
  commitFiles(
    branch: string,
    baseBranch: string,
    files: FileToCommit[],
    message: string,
  ): Promise<{ sha: string; branchCreated: boolean }>
  deleteBranch(branch: string): Promise<void>
  markPrReady(prNumber: number): Promise<void>
  /** Only the local source control has this and `getPrFileDiff`. */
  getPrChangedFiles?(prNumber: number): Promise<ChangedFile[]>
  getPrFileDiff?(prNumber: number, path: string): Promise<string>
}
