import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import { parseEpicBranch } from '@shared/epic-branch'
import {
  isFinished,
  isMerged,
  NO_DESCRIPTION,
  type PrDetails,
  type PrListItem,
  type PullRequestRef,
} from '@shared/pull-requests'
import type { CreatedPr, SourceControlProvider } from '../contracts/source-control'
import { hasStatus } from '../http/api-error'
import { findNaming, type IssueNaming, issueNamedBy, issuesInText, withIssueKey, withIssueLine } from './issue-naming'
import {
  allowIssueBranch,
  isIssueBranchAllowed,
  listPullRequests,
  type PullRequestRecord,
  storePullRequest,
} from './pull-request-records'

/** The tracker of a project's issues, as its pull requests name it. */
export interface IssueSource extends IssueNaming {
  /** Such as "local" or "github acme/shop": after a change of the tracker, the same numbers are other issues. */
  tracker: string
  /**
   * Set where only this machine knows the issues, while others open pull requests at the same host: the local branches.
   * Pull requests from other branches cannot mean them.
   */
  ownBranches?: Set<string>
}

interface Needs {
  connection: DatabaseConnection
  projectId: string
  host: SourceControlProvider
  readIssueSource(): Promise<IssueSource>
  /** The branch that new work goes into. */
  findBase(): Promise<string>
}

interface NewPullRequest {
  title: string
  head: string
  base: string
  body: string
  draft?: boolean
}

/**
 * Finds the pull request of an issue, and the reverse. Ivra stores the pair when it opens one; texts and branches count
 * only for others, and never for those from forks, whose names and texts anybody can choose.
 */
export class IssuePullRequests {
  readonly host: SourceControlProvider
  readonly #needs: Needs
  #source?: Promise<IssueSource>

  constructor(needs: Needs) {
    this.host = needs.host
    this.#needs = needs
  }

  /** The open pull request of an issue, or else its last merged one. Its branch begins with `prefix`. */
  async find(issue: number, prefix = ''): Promise<PullRequestRef | null> {
    const own = await this.#findOwn(issue, prefix)
    if (!own) return (await this.#findNaming(issue, prefix)) ?? null
    if (!isMerged(own)) return refTo(own)
    // A backport repeats the text of the merged one, but goes into another branch. A sub-issue's epic can be merged by now.
    const bases = [own.baseRefName, await this.#needs.findBase()]
    return (await this.#findNaming(issue, prefix, bases)) ?? { ...refTo(own), merged: true }
  }

  /** The pull request without which an issue is not done. Once Ivra's own is merged, those of others do not matter. */
  async findUnmerged(issue: number): Promise<PullRequestRef | undefined> {
    const own = await this.#findOwn(issue)
    if (!own) return this.#findNaming(issue, '')
    return isMerged(own) ? undefined : refTo(own)
  }

  /**
   * Without `issue`, the branch and the text tell which one it is for, if any. Whether a merge closes the issue is left to
   * the text, since the pull request may be only a part of the work.
   */
  async create(pr: NewPullRequest, issue?: number): Promise<CreatedPr> {
    const source = await this.#readSource()
    const { title, head, base, draft } = pr
    const number = issue ?? issueNamedBy(pr, source)
    const body = number === undefined ? pr.body : withIssueKey(pr.body, source, number)
    const created = await this.host.createPr(title, head, base, body, draft)
    if (number !== undefined) this.#store(created.number, head, source, number)
    return created
  }

  /**
   * Hands in an issue. Goes on with the branch's open pull request when there is one, unless that is for another issue. The
   * text of a new one names the issue. One that nobody has described yet gets the text.
   */
  async createOrFind(pr: NewPullRequest, issue: number): Promise<{ number: number; url: string; isNew: boolean }> {
    // The filter of the local source control also matches longer names.
    const listed = await this.host.listPrs({ state: 'open', head: pr.head })
    const open = listed.find(({ head, isFork }) => head === pr.head && !isFork)
    const source = await this.#readSource()
    const body = withIssueLine(pr.body, source, issue)
    if (!open) {
      return { ...(await this.create({ ...pr, body }, issue)), isNew: true }
    }
    const record = findRecord(this.#records(), open)
    if (record && isOf(record, source.tracker) && record.issue !== issue) {
      throw new Error(
        `"${pr.head}" is the branch of pull request #${open.number}, which belongs to issue ${record.issue}. Put the work on issue ${issue} on a branch of its own.`,
      )
    }
    this.#store(open.number, open.head, source, issue)
    const isDescribed = open.body.replace(NO_DESCRIPTION, '').trim() !== withIssueLine('', source, issue)
    if (!isDescribed && body !== open.body) await this.host.editPr(open.number, { body })
    return { number: open.number, url: open.url, isNew: false }
  }

  /** The pull request that has merged a branch up to `commit`. After a squash, git cannot tell. */
  async findMergeOf(head: string, commit: string): Promise<number | undefined> {
    const record = this.#records().find((each) => each.head === head)
    const pr = record && (await this.#read(record))
    return pr && isMerged(pr) && pr.headRefOid && commit.startsWith(pr.headRefOid) ? pr.number : undefined
  }

  /** The issue that a branch is named after. */
  async findIssueOfBranch(head: string): Promise<number | undefined> {
    return issueNamedBy({ head, body: '' }, await this.#readSource())
  }

  /** The branch of a pull request that Ivra has opened for an issue. Does not ask the host. */
  findStoredBranch(number: number): string | undefined {
    return this.#records().find((record) => record.number === number)?.head
  }

  /** Whether an issue's pull request is from this branch. */
  async isBranchOf(issue: number, branch: string): Promise<boolean> {
    return (await this.find(issue))?.headRefName === branch
  }

  /** Whether agents may change this branch for an issue, because it is that of the issue's pull request. */
  async mayChangeBranch(issue: number, branch: string): Promise<boolean> {
    const isOpenedHere = this.#records().some(({ head }) => head === branch)
    if (isOpenedHere && this.host.providerName !== 'local') {
      // Agents can open a pull request from any branch. Only the user's word makes it theirs.
      const { connection, projectId } = this.#needs
      const { tracker } = await this.#readSource()
      if (!isIssueBranchAllowed(connection, projectId, { tracker, issue, branch })) return false
    }
    return this.isBranchOf(issue, branch)
  }

  /** Lets agents change this branch for an issue from now on, as long as it is that of the issue's pull request. */
  async allowBranch(issue: number, branch: string): Promise<void> {
    const { connection, projectId } = this.#needs
    const { tracker } = await this.#readSource()
    allowIssueBranch(connection, projectId, { tracker, issue, branch })
  }

  async edit(number: number, { title, body }: { title?: string; body?: string }): Promise<void> {
    const source = await this.#readSource()
    const issue = this.#records().find((record) => record.number === number && isOf(record, source.tracker))?.issue
    const isKnown = body !== undefined && issue !== undefined
    await this.host.editPr(number, { title, body: isKnown ? withIssueKey(body, source, issue) : body })
  }

  async issueOf(pr: PrDetails): Promise<Pick<PrDetails, 'issueNumber' | 'isIssueStored' | 'closedIssues'>> {
    const { number, headRefName: head, body, isFork } = pr
    const source = await this.#readSource()
    const records = this.#records()
    const record = findRecord(records, { number, head })
    if (record && !isOf(record, source.tracker)) return { isIssueStored: true }
    const named = issuesInText(body, source)
    const others = records.filter(
      (other) => other.number !== number && isOf(other, source.tracker) && named.includes(other.issue),
    )
    // Given a pattern, the hosts read all pages.
    const open = others.length > 0 ? await this.host.listPrs({ state: 'open', head: '*' }) : []
    const held = open.map((other) => findRecord(others, other)?.issue)
    const closedIssues = named.filter((issue) => !held.includes(issue))
    if (record) return { issueNumber: record.issue, isIssueStored: true, closedIssues }
    return isFork || source.ownBranches?.has(head) === false
      ? {}
      : { issueNumber: issueNamedBy({ head, body }, source), closedIssues }
  }

  /** Of those that Ivra has opened for an issue, the open one, or else the last merged one. */
  async #findOwn(issue: number, prefix = ''): Promise<(PrDetails & { head: string }) | undefined> {
    const { tracker } = await this.#readSource()
    let merged: (PrDetails & { head: string }) | undefined
    for (const record of this.#records()) {
      const { head } = record
      if (record.issue !== issue || !isOf(record, tracker) || !head.startsWith(prefix)) continue
      const pr = await this.#read(record)
      if (pr && !isFinished(pr)) return { ...pr, head }
      if (pr && isMerged(pr)) merged ??= { ...pr, head }
    }
    return merged
  }

  /** Considers only pull requests into `bases`, if given. */
  async #findNaming(issue: number, prefix: string, bases?: string[]): Promise<PullRequestRef | undefined> {
    const source = await this.#readSource()
    // Given a pattern, the hosts read all pages.
    const listed = await this.host.listPrs({ state: 'open', head: `${prefix}*` })
    const open = listed.filter(({ base }) => !bases || bases.includes(base))
    const records = this.#records()
    const candidates = open.filter(
      (pr) => !pr.isFork && !findRecord(records, pr) && source.ownBranches?.has(pr.head) !== false,
    )
    // One that was opened for another issue can close this one too. An epic's lists sub-issues that get their own.
    const alsoCloses = (pr: PrListItem) => {
      const record = !parseEpicBranch(pr.head).isEpicSubtaskPr && findRecord(records, pr)
      return record && isOf(record, source.tracker) && issuesInText(pr.body, source).includes(issue)
    }
    const found = findNaming(candidates, source, issue) ?? open.find(alsoCloses)
    return found && refTo(found)
  }

  /** Undefined when the host no longer has it. */
  async #read({ number, head }: PullRequestRecord): Promise<PrDetails | undefined> {
    try {
      const pr = await this.host.getPrDetails(number)
      return pr.headRefName === head ? pr : undefined
    } catch (error) {
      if (hasStatus(error, 404)) return undefined
      throw error
    }
  }

  #readSource(): Promise<IssueSource> {
    this.#source ??= this.#needs.readIssueSource()
    return this.#source
  }

  #records(): PullRequestRecord[] {
    return listPullRequests(this.#needs.connection, this.#needs.projectId, this.host.providerName)
  }

  /** The pull request exists by now, so a failure must not make its creation look failed. */
  #store(number: number, head: string, { tracker }: IssueSource, issue: number): void {
    const { connection, projectId } = this.#needs
    if (!projectId) return
    try {
      storePullRequest(connection, projectId, { host: this.host.providerName, number, head, tracker, issue })
    } catch (error) {
      logger.error('scm', 'issue-pull-requests', `Could not store that #${number} is for issue ${issue}`, error)
    }
  }
}

const isOf = (record: PullRequestRecord, tracker: string) => record.tracker === '' || record.tracker === tracker

const refTo = ({ number, head, url }: Pick<PrListItem, 'number' | 'head' | 'url'>): PullRequestRef => ({
  prNumber: number,
  headRefName: head,
  url,
})

const findRecord = (records: PullRequestRecord[], pr: Pick<PrListItem, 'number' | 'head'>) =>
  records.find(({ number, head }) => number === pr.number && head === pr.head)
