import type { IssueComment, TrackerParams } from '@shared/issues'
import type { MergeMethod, MergeResult, PrDetails, PrReviewEvent, ReviewComment } from '@shared/pull-requests'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { afterwards } from '../composites/partly-done-error'
import { deleteMergedBranch } from '../contracts/merged-branch'
import { explainRefusedPr } from '../contracts/missing-base'
import { refuseNewCommits } from '../contracts/new-commits'
import { filterByHead } from '../contracts/pull-request-rules'
import type { FileToCommit, NewReviewComment, PrFilter, SourceControlProvider } from '../contracts/source-control'
import { ApiClient, type Transport } from '../http/api-client'
import { pathSegment } from '../http/path-segment'
import { publicHosts } from '../public-hosts'
import { type Account, type Comment, listQuery, nameOf, type PullRequest, stateOf, toListItem } from './pull-request'

const MERGE_STRATEGIES: Record<string, string> = { merge: 'merge_commit', rebase: 'rebase_fast_forward' }
const MERGE_WAIT_S = 60

/** The pull requests of a repository on Bitbucket Cloud. */
export class BitbucketCloudSCM implements SourceControlProvider {
  readonly providerName = 'bitbucket-cloud'
  readonly #api: ApiClient
  readonly #wait: (ms: number) => Promise<unknown>
  readonly #repository: string
  readonly #pullRequests: string

  constructor({ token }: ProviderCredential, params: TrackerParams, transport: Transport) {
    const { scm_workspace = '', scm_repo_slug = '' } = params
    const headers = { Authorization: `Bearer ${token}` }
    const root = `${publicHosts().bitbucketApi}/2.0`
    this.#api = new ApiClient({ name: 'Bitbucket Cloud API', root, headers, ...transport })
    this.#wait = transport.wait
    this.#repository = `/repositories/${encodeURIComponent(scm_workspace)}/${encodeURIComponent(scm_repo_slug)}`
    this.#pullRequests = `${this.#repository}/pullrequests`
  }

  async getCredentialUsername() {
    const user = await this.#json<Account>('/user')
    return user.username ?? nameOf(user)
  }

  async listPrs(filter: PrFilter = {}) {
    const { values } = await this.#readPages<PullRequest>(`${this.#pullRequests}?${listQuery(filter)}`)
    return filterByHead(values.map(toListItem), filter.head)
  }

  async getPrDetails(id: number): Promise<PrDetails> {
    const pr = await this.#json<PullRequest>(`${this.#pullRequests}/${id}`)
    const { values: files, size = 0 } = await this.#readPages(`${this.#pullRequests}/${id}/diffstat`)
    const { head, base, ...listed } = toListItem(pr)
    return {
      ...listed,
      headRefName: head,
      headRefOid: pr.source.commit?.hash ?? '',
      baseRefName: base,
      author: nameOf(pr.author),
      additions: 0,
      deletions: 0,
      changedFiles: Math.max(size, files.length),
      draft: pr.draft,
      changesUrl: `${listed.url}/diff`,
    }
  }

  getPrDiff(id: number) {
    return this.#api.text(`${this.#pullRequests}/${id}/diff`)
  }

  async createPr(title: string, head: string, base: string, body: string, draft = false) {
    const { id, links } = await this.#json<PullRequest>(this.#pullRequests, 'POST', {
      title,
      description: body,
      source: { branch: { name: head } },
      destination: { branch: { name: base } },
      close_source_branch: false,
      draft,
    }).catch((error) => explainRefusedPr(error, base, (branch) => this.#headOf(branch)))
    return { number: id, node_id: `${id}`, url: links.html.href }
  }

  async editPr(): Promise<never> {
    throw new Error('editPr is not implemented for Bitbucket Cloud')
  }

  async markPrReady(id: number) {
    await this.#change(id, { draft: false })
  }

  /** An approval has no text. */
  async submitPrReview(id: number, event: PrReviewEvent, body: string) {
    const kind = event.toUpperCase()
    if (kind === 'APPROVE') {
      await this.#json(`${this.#pullRequests}/${id}/approve`, 'POST', {})
      return { id }
    }
    const comment = await this.#postComment(id, kind === 'REQUEST_CHANGES' ? `Changes requested: ${body}` : body)
    return { id: comment.id }
  }

  async postPrReviewComment({ prNumber, path, line, startLine, body }: NewReviewComment) {
    const { id, links } = await this.#postComment(prNumber, body, { path, to: line, start_to: startLine })
    return { id, url: links.html.href }
  }

  async listPrComments(id: number) {
    const { values } = await this.#readPages<Comment>(`${this.#pullRequests}/${id}/comments?pagelen=50`)
    const comments: IssueComment[] = []
    const reviewComments: ReviewComment[] = []
    for (const { id, content, user, inline, created_on: createdAt, updated_on: updatedAt, links } of values) {
      const comment = { id, body: content.raw, author: nameOf(user), createdAt, updatedAt, url: links.html.href }
      if (inline) {
        const { path, to: line = null, start_to: startLine = null } = inline
        reviewComments.push({ ...comment, path, line, startLine, commitSha: '' })
      } else comments.push(comment)
    }
    return { comments, reviewComments }
  }

  async listReviewers(): Promise<never> {
    throw new Error('listReviewers is not implemented for Bitbucket Cloud')
  }

  async mergePr(id: number, method?: MergeMethod, deletesBranch = false, reviewedCommit?: string) {
    const result = await this.#merge(id, method, deletesBranch, reviewedCommit)
    if (!result.merged || !deletesBranch) return result
    const pr = await afterwards(result.message, () => this.#json<PullRequest>(`${this.#pullRequests}/${id}`))
    return deleteMergedBranch(result, toListItem(pr), pr.source.commit?.hash, {
      pullRequests: this,
      headOf: (branch) => this.#headOf(branch),
      deleteBranch: (branch) => this.deleteBranch(branch),
      changeBase: (number, name) => this.#change(number, { destination: { branch: { name } } }),
    })
  }

  /** The service merges whatever the branch holds, so the reviewed commit is compared right before. */
  async #merge(id: number, method?: MergeMethod, keepsBranch = false, reviewedCommit?: string): Promise<MergeResult> {
    if (reviewedCommit) {
      const { source } = await this.#json<PullRequest>(`${this.#pullRequests}/${id}`)
      if (source.commit?.hash !== reviewedCommit) return refuseNewCommits(id)
    }
    const json = {
      merge_strategy: method && (MERGE_STRATEGIES[method] ?? method),
      ...(keepsBranch && { close_source_branch: false }),
    }
    const answer = this.#api.check(await this.#api.send(`${this.#pullRequests}/${id}/merge`, { method: 'POST', json }))
    if (answer.status !== 202) return outcomeOf(id, this.#api.parse(answer))

    // A slow merge goes on in the background. The client refuses a task address on another host.
    const task = answer.headers.get('location')
    for (let waited = 0; task && waited < MERGE_WAIT_S; waited++) {
      await this.#wait(1000)
      const { task_status, merge_result, error } = await this.#json<MergeTask>(task)
      if (error) return { merged: false, message: `Pull request #${id} was not merged: ${error.message}` }
      if (task_status !== 'PENDING') return outcomeOf(id, merge_result)
    }
    return { merged: false, message: `Bitbucket is still merging pull request #${id}. Check its state in a minute.` }
  }

  async commitFiles(branch: string, baseBranch: string, files: FileToCommit[], message: string) {
    const branchCreated = !(await this.#headOf(branch).catch(() => undefined))
    const body = new FormData()
    body.append('message', message)
    body.append('branch', branch)
    if (branchCreated) body.append('parents', await this.#headOf(baseBranch))
    for (const { path, content } of files) body.append(path, new Blob([content], { type: 'text/plain' }), path)
    // The answer has no body.
    await this.#api.text(`${this.#repository}/src`, { method: 'POST', body })
    return { sha: await this.#headOf(branch), branchCreated }
  }

  async deleteBranch(branch: string) {
    await this.#json(this.#branchPath(branch), 'DELETE')
  }

  #json<T = void>(path: string, method = 'GET', json?: object): Promise<T> {
    return this.#api.json(path, { method, json, headers: { Accept: 'application/json' } })
  }

  /** A PUT needs the title, and may reset what it leaves out. */
  async #change(id: number, changes: object): Promise<void> {
    const path = `${this.#pullRequests}/${id}`
    const { title, description, reviewers, close_source_branch, draft } = await this.#json<PullRequest>(path)
    await this.#json(path, 'PUT', { title, description, reviewers, close_source_branch, draft, ...changes })
  }

  async #readPages<T>(path: string): Promise<{ values: T[]; size?: number }> {
    let page = await this.#json<Page<T>>(path)
    const { values, size } = page
    while (page.next) {
      page = await this.#json<Page<T>>(page.next)
      values.push(...page.values)
    }
    return { values, size }
  }

  #postComment(id: number, raw: string, inline?: Comment['inline']) {
    return this.#json<Comment>(`${this.#pullRequests}/${id}/comments`, 'POST', { content: { raw }, inline })
  }

  async #headOf(branch: string): Promise<string> {
    return (await this.#json<{ target: { hash: string } }>(this.#branchPath(branch))).target.hash
  }

  #branchPath(branch: string): string {
    return `${this.#repository}/refs/branches/${pathSegment(branch)}`
  }
}

function outcomeOf(id: number, pr?: Partial<PullRequest>): MergeResult {
  const state = stateOf(pr?.state ?? 'unknown')
  const merged = state === 'merged'
  return {
    merged,
    message: merged ? `Pull request #${id} merged` : `Pull request #${id} was not merged: it is ${state}`,
  }
}

interface Page<T> {
  values: T[]
  size?: number
  next?: string
}

interface MergeTask {
  task_status?: string
  merge_result?: PullRequest
  error?: { message: string }
}
