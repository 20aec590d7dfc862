import type { IssueComment, TrackerParams } from '@shared/issues'
import type { MergeMethod, PrDetails, PrListItem, PrReviewEvent, ReviewComment } from '@shared/pull-requests'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { deleteMergedBranch } from '../contracts/merged-branch'
import { explainRefusedPr } from '../contracts/missing-base'
import { refuseNewCommits } from '../contracts/new-commits'
import { filterByHead } from '../contracts/pull-request-rules'
import type { FileToCommit, NewReviewComment, PrFilter, SourceControlProvider } from '../contracts/source-control'
import type { Transport } from '../http/api-client'
import { hasStatus } from '../http/api-error'
import { entriesOfPages, PAGE_SIZE, readAll } from '../http/numbered-pages'
import { AzureDevOpsApiClient } from './azure-devops-api-client'
import { branchOf, commitFiles, deleteBranch, findHead, refOf } from './branches'

const VOTES: Record<string, number> = { APPROVE: 10, REQUEST_CHANGES: -10 }
const MERGE_STRATEGIES: Record<string, number> = { merge: 1, squash: 2, rebase: 3, rebaseMerge: 4 }
const STATUSES: Record<string, string> = { open: 'active', closed: 'completed' }
const TEXT_COMMENT = 1
const ACTIVE_THREAD = 1
/** Lists cut descriptions to this length. */
const LISTED_DESCRIPTION_LENGTH = 400
const COMPLETION_WAIT_S = 15

/** The pull requests of a git repository in Azure DevOps. Their `url` is an address of the API, not a web page. */
export class AzureDevOpsSCM implements SourceControlProvider {
  readonly providerName = 'azure-devops'
  readonly #api: AzureDevOpsApiClient
  readonly #wait: (ms: number) => Promise<unknown>
  #reviewerId?: string

  constructor(account: ProviderCredential, params: TrackerParams, transport: Transport) {
    this.#api = new AzureDevOpsApiClient(account, params, transport)
    this.#wait = transport.wait
  }

  async getCredentialUsername() {
    const { customDisplayName, providerDisplayName } = await this.#api.readIdentity()
    return customDisplayName || providerDisplayName
  }

  async listPrs(filter: PrFilter = {}) {
    return readAll(this.#withWholeBodies(filterByHead(await readAll(this.#list(filter)), filter.head)))
  }

  async getPrDetails(id: number): Promise<PrDetails> {
    const pr = await this.#read(id)
    const { head, base, ...listed } = toListItem(pr)
    return {
      ...listed,
      headRefName: head,
      headRefOid: pr.lastMergeSourceCommit?.commitId ?? '',
      baseRefName: base,
      author: pr.createdBy?.displayName ?? '',
      additions: 0,
      deletions: 0,
      changedFiles: 0,
      draft: pr.isDraft,
    }
  }

  /** The service renders no diff, so this lists the changed files. */
  async getPrDiff(id: number) {
    const iterations = `/pullrequests/${id}/iterations`
    const last = (await this.#api.restRequest<{ value: { id: number }[] }>(iterations)).value.at(-1)
    if (!last) return ''
    const lines: string[] = []
    let $skip: number | undefined
    do {
      const page = await this.#api.restRequest<Changes>(`${iterations}/${last.id}/changes`, { query: { $skip } })
      for (const { changeType, item, originalPath } of page.changeEntries ?? []) {
        lines.push(`${changeType}: ${item?.path ?? originalPath}`)
      }
      $skip = page.nextSkip
    } while ($skip)
    return lines.join('\n')
  }

  async createPr(title: string, head: string, base: string, body: string, draft = false) {
    const json = { title, description: body, sourceRefName: refOf(head), targetRefName: refOf(base), isDraft: draft }
    const { pullRequestId, url } = await this.#api
      .restRequest<PullRequest>('/pullrequests', { method: 'POST', json })
      .catch((error) => explainRefusedPr(error, base, (branch) => findHead(this.#api, branch)))
    return { number: pullRequestId, node_id: `${pullRequestId}`, url }
  }

  async editPr(): Promise<never> {
    throw new Error('editPr is not implemented for Azure DevOps')
  }

  async markPrReady(id: number) {
    await this.#update(id, { isDraft: false })
  }

  async submitPrReview(id: number, event: PrReviewEvent, body: string) {
    this.#reviewerId ??= (await this.#api.readIdentity()).id
    const reviewer = await this.#api.restRequest<{ id: string }>(`/pullrequests/${id}/reviewers/${this.#reviewerId}`, {
      method: 'PUT',
      json: { vote: VOTES[event] ?? 0 },
    })
    if (body) await this.#postThread(id, body)
    return { id: Number.parseInt(reviewer.id, 10) || 0 }
  }

  async postPrReviewComment({ prNumber, path, line, startLine, body }: NewReviewComment) {
    const thread = await this.#postThread(prNumber, body, {
      filePath: path,
      rightFileStart: { line: startLine ?? line, offset: 1 },
      rightFileEnd: { line, offset: 1 },
    })
    return { id: thread.comments?.[0]?.id ?? thread.id, url: thread._links?.self?.href ?? '' }
  }

  async listPrComments(id: number) {
    const { value: threads } = await this.#api.restRequest<{ value: Thread[] }>(`/pullrequests/${id}/threads`)
    const comments: IssueComment[] = []
    const reviewComments: ReviewComment[] = []
    for (const { threadContext: place, comments: posted = [] } of threads) {
      for (const {
        id,
        content: body,
        author,
        publishedDate: createdAt,
        lastUpdatedDate: updatedAt,
        _links,
      } of posted) {
        // Deleted comments stay in their thread, without content.
        if (!body) continue
        const url = _links?.self?.href ?? ''
        const comment = { id, body, author: author?.displayName ?? '', createdAt, updatedAt, url }
        const line = place?.rightFileStart?.line ?? null
        if (place) reviewComments.push({ ...comment, path: place.filePath, line, startLine: null, commitSha: '' })
        else comments.push(comment)
      }
    }
    return { comments, reviewComments }
  }

  async listReviewers(): Promise<never> {
    throw new Error('listReviewers is not implemented for Azure DevOps')
  }

  async mergePr(id: number, method?: MergeMethod, deletesBranch = false, reviewedCommit?: string) {
    const pr = await this.#read(id)
    const { lastMergeSourceCommit } = pr
    if (reviewedCommit && lastMergeSourceCommit?.commitId !== reviewedCommit) return refuseNewCommits(id)
    const completionOptions = {
      mergeStrategy: method && MERGE_STRATEGIES[method],
      ...(deletesBranch && { deleteSourceBranch: false }),
    }
    const completion = { status: 'completed', lastMergeSourceCommit, completionOptions }
    const accepted = await this.#update(id, completion).catch((error) => {
      if (!reviewedCommit || !hasStatus(error, 409)) throw error
    })
    if (!accepted) return refuseNewCommits(id)
    let { status } = accepted
    // The service often answers before it has merged.
    for (let waited = 0; status === 'active' && waited < COMPLETION_WAIT_S; waited++) {
      await this.#wait(1000)
      status = (await this.#read(id)).status
    }
    const merged = status === 'completed'
    const message = merged ? 'Pull request completed successfully' : `Pull request status: ${status}`
    if (!merged || !deletesBranch) return { merged, message }
    return deleteMergedBranch({ merged, message }, toListItem(pr), lastMergeSourceCommit?.commitId, {
      pullRequests: this,
      headOf: (branch) => findHead(this.#api, branch),
      deleteBranch: (branch, head) => deleteBranch(this.#api, branch, head),
      changeBase: (number, base) => this.#update(number, { targetRefName: refOf(base) }),
    })
  }

  commitFiles(branch: string, baseBranch: string, files: FileToCommit[], message: string) {
    return commitFiles(this.#api, { branch, baseBranch, files, message })
  }

  /** Does nothing when there is no such branch. */
  async deleteBranch(branch: string) {
    const head = await findHead(this.#api, branch)
    if (head) await deleteBranch(this.#api, branch, head)
  }

  #list({ state, base }: PrFilter): AsyncGenerator<PrListItem> {
    const criteria = {
      'searchCriteria.status': state && (STATUSES[state] ?? state),
      'searchCriteria.targetRefName': base ? refOf(base) : undefined,
    }
    return entriesOfPages(async (page) => {
      const query = { ...criteria, $top: PAGE_SIZE, $skip: (page - 1) * PAGE_SIZE }
      return (await this.#api.restRequest<{ value: PullRequest[] }>('/pullrequests', { query })).value.map(toListItem)
    })
  }

  async *#withWholeBodies(listed: Iterable<PrListItem> | AsyncIterable<PrListItem>): AsyncGenerator<PrListItem> {
    for await (const pr of listed) {
      yield pr.body.length < LISTED_DESCRIPTION_LENGTH ? pr : toListItem(await this.#read(pr.number))
    }
  }

  #read(id: number) {
    return this.#api.restRequest<PullRequest>(`/pullrequests/${id}`)
  }

  #update(id: number, json: object) {
    return this.#api.restRequest<PullRequest>(`/pullrequests/${id}`, { method: 'PATCH', json })
  }

  #postThread(id: number, content: string, threadContext?: object) {
    return this.#api.restRequest<Thread>(`/pullrequests/${id}/threads`, {
      method: 'POST',
      json: { comments: [{ content, commentType: TEXT_COMMENT }], threadContext, status: ACTIVE_THREAD },
    })
  }
}

function toListItem(pr: PullRequest): PrListItem {
  const { pullRequestId: number, title, description, sourceRefName, targetRefName, status: state, url } = pr
  const [head, base] = [branchOf(sourceRefName), branchOf(targetRefName)]
  return { number, title, body: description ?? '', head, base, state, url, ...(pr.forkSource && { isFork: true }) }
}

interface PullRequest {
  pullRequestId: number
  title: string
  description?: string
  status: string
  sourceRefName: string
  targetRefName: string
  url: string
  isDraft?: boolean
  /** Only for a branch of a fork. */
  forkSource?: object | null
  createdBy?: { displayName: string }
  lastMergeSourceCommit?: { commitId: string }
}

interface Changes {
  /** A deleted file may have its path in `originalPath` only. */
  changeEntries?: { changeType: string; item?: { path?: string | null }; originalPath?: string }[]
  /** Zero or missing on the last page. */
  nextSkip?: number
}

interface Linked {
  id: number
  _links?: { self?: { href: string } }
}

interface Thread extends Linked {
  threadContext?: { filePath: string; rightFileStart?: { line: number } } | null
  comments?: Comment[]
}

interface Comment extends Linked {
  content?: string
  author?: { displayName: string }
  publishedDate: string
  lastUpdatedDate: string
}
