/*
 * Offers one Linear team as an issue tracker, turning each call into GraphQL queries and
 * mutations. Callers name most issues by number while Linear's mutations need an id, so a change
 * usually looks up the issue in the team first and then updates it by id. Lists of issues come
 * with short nested lists, which are completed where they are full before the result is mapped to
 * the shared types. States, labels and cycles are left to the team object. No issue is kept
 * between calls, so each one works on what Linear holds at that time.
 */
import type { ConditionalStatusChangeResult, Issue, PostedComment, TrackerParams } from '@shared/issues'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import {
  IssueNotFoundError,
  type IssueTrackerProvider,
  type NewIssueOptions,
  type StatusChange,
} from '../contracts/issue-tracker'
import {
  alreadyOnBoard,
  configuredStatusId,
  describeUnknownStatus,
  equalsIgnoringCase,
  MAX_FINISHED_ISSUES,
  type Move,
  moveOneByOne,
  moveUnconditionally,
  normalizeStatus,
  relatedNumberOf,
  spellLabel,
  statusNotConfigured,
} from '../contracts/remote-tracker-rules'
import type { Transport } from '../http/api-client'
import { LinearApiClient, type ListQuery, type Variables } from './linear-api-client'
import {
  blockersOf,
  CARD_FIELDS,
  COMMENT_FIELDS,
  type CommonFields,
  ISSUE_FIELDS,
  type LinearCard,
  type LinearComment,
  type LinearIssue,
  NESTED_PAGE_SIZE,
  numberOfIdentifier,
  RELATED_FIELDS,
  type RelatedIssue,
  type Relation,
  stateOf,
  toBoardItem,
  toComment,
  toIssue,
  type WorkflowState,
} from './linear-issue'
import { LinearTeam } from './linear-team'

/**
 * Tells a user id from a name in `#userIdOf`; the anchors keep a longer text that merely contains
 * an id from passing.
 */
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i
/**
 * A query with this filter must declare `$teamId` as an ID.
 */
const IN_TEAM = 'team: { id: { eq: $teamId } }'
const IS_MINE = 'assignee: { isMe: { eq: true } }'

/** The issues of one Linear team. Its workflow states are the statuses, and its cycles the sprints. */
export class LinearTracker implements IssueTrackerProvider {
  readonly #api: LinearApiClient
  readonly #team: LinearTeam
  readonly #teamId: string
  readonly #teamKey: string
  readonly #params: TrackerParams
  /**
   * The signed-in user's id, used to assign issues and to leave that user out of the
   * collaborators.
   */
  readonly #accountId: string

  constructor(credential: ProviderCredential, params: TrackerParams, transport: Transport) {
    this.#api = new LinearApiClient(credential, transport)
    this.#teamId = params.team_id ?? ''
    this.#teamKey = params.team_key ?? ''
    this.#team = new LinearTeam(this.#api, this.#teamId)
    this.#params = params
    this.#accountId = credential.accountId
  }

  /**
   * Gives the signed-in user's issues in one status. They are fetched by their last change, so
   * that a cut keeps the recent ones, but returned in board order.
   */
  async listIssuesByStatus(status: string): Promise<Issue[]> {
    const filter = `state: { name: { eqIgnoreCase: $status } }, ${IS_MINE}`
    const variables: Variables = { status: ['String!', status] }
    const issues = await this.#listIssues<LinearIssue>(filter, ISSUE_FIELDS, variables, {
      orderBy: 'updatedAt',
      // Finished issues stop at the limit, checked after each page, so the last page may go beyond
      // it. An open issue among those found keeps the reading going: 150 open issues take three
      // pages of 50.
      needsMore: (found) => found.length < MAX_FINISHED_ISSUES || found.some(({ state }) => stateOf(state) === 'OPEN'),
    })
    return issues.map(toIssue)
  }

  async getBoardItems(statuses: string[]) {
    // Nothing can match an empty list, so no request is made.
    if (statuses.length === 0) return []
    const filter = `state: { name: { in: $statuses } }, ${IS_MINE}`
    const cards = await this.#listIssues<LinearCard>(filter, CARD_FIELDS, { statuses: ['[String!]!', statuses] })
    return cards.map((card) => toBoardItem(card, this.#params))
  }

  async getIssue(number: number): Promise<Issue> {
    const issue = await this.#findIssue<LinearIssue>(number, ISSUE_FIELDS)
    // Must come before the mapping, because it changes the labels and children within `issue`.
    await this.#completeLists(issue)
    return toIssue(issue)
  }

  async createIssue(title: string, body: string, options: NewIssueOptions = {}) {
    // Only the first assignee is used; a missing or empty list gives an empty text.
    const { assignees: [assignee = ''] = [], labels = [], status, parentId } = options
    const stateId = status ? await this.#findStateId(status) : undefined
    // An unknown status does not stop the creation. The issue is created without a state of our
    // choosing, and the note tells the caller why.
    const note = status && !stateId && describeUnknownStatus(status, await this.#team.listStates())
    // Two spellings of one label, such as "bug" and "Bug", resolve to the same id, which must be
    // sent only once.
    const labelIds = new Set<string>()
    // One after another, so that a second spelling finds the label which the first has just
    // created.
    for (const label of labels) labelIds.add(await this.#team.resolveLabelId(label))
    // Undefined values disappear when the input is written as JSON, so Linear applies its own
    // defaults. An empty assignee still becomes the signed-in user, which makes the new issue
    // appear in that user's lists.
    const input = {
      ...{ title, description: body, teamId: this.#teamId, stateId },
      parentId: parentId || undefined,
      assigneeId: this.#userIdOf(assignee),
      labelIds: labelIds.size > 0 ? [...labelIds] : undefined,
    }
    const { issue } = await this.#api.mutate<{
      issue: { id: string; identifier: string; number: number; url: string }
    }>('issueCreate(input: $input)', { input: ['IssueCreateInput!', input] }, 'issue { id identifier number url }')
    const { number, identifier: key, id: node_id, url } = issue
    return { number, key, node_id, url, ...(note && { note }) }
  }

  async editIssue(number: number, { title, body }: { title?: string; body?: string }) {
    // A title or body that is undefined stays as it is, whereas an empty body is sent and replaces
    // the old one.
    await this.#update(await this.#idOf(number), { title, description: body })
  }

  async assignIssue(number: number, [assignee]: string[]) {
    // Null removes the assignee, while undefined would drop the field and change nothing. A
    // missing or empty name therefore ends as null, and "Ada" as the signed-in user.
    await this.#update(await this.#idOf(number), { assigneeId: (assignee && this.#userIdOf(assignee)) || null })
  }

  addLabel(number: number, labels: string[]) {
    return this.#changeLabels('issueAddLabel', number, labels)
  }

  removeLabel(number: number, labels: string[]) {
    return this.#changeLabels('issueRemoveLabel', number, labels)
  }

  async closeIssue(number: number): Promise<undefined> {
    const id = await this.#idOf(number)
    // Chosen by type, since teams name their states themselves. With several completed states the
    // first one in Linear's answer is taken.
    const state = (await this.#team.listStates()).find(({ type }) => type === 'completed')
    if (!state) throw new Error(`No completed workflow state found for team ${this.#teamKey}`)
    await this.#update(id, { stateId: state.id })
  }

  async reorderIssue(): Promise<void> {
    throw new Error('reorderIssue not supported')
  }

  setIssueStatus(changes: StatusChange[]) {
    // A move that carries no expected status skips the comparison in `#move`.
    return moveUnconditionally(changes, (moves) => this.checkAndSetStatus(moves))
  }

  checkAndSetStatus(moves: Move[]) {
    return moveOneByOne(moves, (move) => this.#move(move))
  }

  async addToProject(numbers: number[]) {
    // Sends no request: the team's issues are the board, so there is nothing to add them to.
    return alreadyOnBoard(numbers)
  }

  async postIssueComment(number: number, body: string) {
    const { comment } = await this.#api.mutate<{ comment: PostedComment }>(
      'commentCreate(input: { issueId: $issueId, body: $body })',
      { issueId: ['String!', await this.#idOf(number)], body: ['String!', body] },
      'comment { id url }',
    )
    return comment
  }

  async getComment(id: string) {
    return toComment(await this.#api.query(`comment(id: $id) { ${COMMENT_FIELDS} }`, { id: ['String!', id] }))
  }

  async listIssueComments(number: number) {
    const comments = await this.#listOfIssue<LinearComment>(await this.#idOf(number), 'comments', COMMENT_FIELDS)
    // Linear lists the newest first, and callers get the oldest first.
    return comments.map(toComment).sort((a, b) => Date.parse(a.createdAt) - Date.parse(b.createdAt))
  }

  /** The file is stored in the workspace; the caller links it from a text. */
  async uploadIssueAttachment(_number: number, data: string, fileName: string, mimeType: string) {
    // `data` is base64 and is decoded first, so the size told to Linear is that of the file
    // itself.
    return {
      url: await this.#api.upload(Buffer.from(data, 'base64'), fileName, mimeType || 'application/octet-stream'),
    }
  }

  /**
   * Both arguments are Linear's ids, not issue numbers, so no lookup is needed.
   */
  addSubIssue(parentId: string, childId: string) {
    return this.#update(childId, { parentId })
  }

  /**
   * Takes Linear's ids. The relation belongs to the blocker, so the blocked issue shows it among
   * its inverse relations, where `#listBlockers` reads it.
   */
  async linkIssues(blockerId: string, blockedId: string) {
    await this.#api.mutate(
      'issueRelationCreate(input: { issueId: $blockerId, relatedIssueId: $blockedId, type: blocks })',
      {
        blockerId: ['String!', blockerId],
        blockedId: ['String!', blockedId],
      },
    )
  }

  async getBlockerNumbers(number: number) {
    // Includes closed blockers, and 0 for a blocker from another team.
    return (await this.#listBlockers(number)).map((blocker) => blocker.number)
  }

  async getOpenBlockers(number: number) {
    const open = (await this.#listBlockers(number)).filter(({ state }) => stateOf(state) === 'OPEN')
    return open.map((blocker) => ({ number: blocker.number, status: blocker.state.name }))
  }

  async getChildIssueStates(number: number) {
    // The issue's own identifier is needed to recognise children of another team: under SHOP-1,
    // SHOP-3 gives 3 and OPS-2 gives 0.
    const { id, identifier: own } = await this.#findIssue<{ id: string; identifier: string }>(number, 'id identifier')
    const children = await this.#listOfIssue<RelatedIssue>(id, 'children', RELATED_FIELDS)
    return children.map(({ identifier, state, title }) => ({
      number: relatedNumberOf(own, identifier),
      state: stateOf(state),
      title,
    }))
  }

  async listCollaborators() {
    type User = { id: string; displayName: string; name: string }
    const users = await this.#api.list<User>({ field: 'users', selection: 'id displayName name' })
    const others = users.filter(({ id }) => id !== this.#accountId)
    return others.map(({ id, displayName, name }) => ({ id, displayName: displayName || name }))
  }

  async discoverProjects() {
    const teams = await this.#api.list<{ id: string; key: string; name: string }>({
      field: 'teams',
      selection: 'id key name',
    })
    // Teams have no number or address here, so these fields get neutral values. The title joins
    // both names, as in "SHOP — Shop".
    return teams.map(({ id, key, name }) => ({ id, number: 0, title: `${key} — ${name}`, url: '' }))
  }

  async discoverBoards(teamId: string) {
    // A team has exactly one board, the team itself.
    return [await new LinearTeam(this.#api, teamId).read()]
  }

  async discoverStatuses(teamId: string) {
    // Uses the given team, which need not be the configured one, and drops the type that
    // `listStates` also returns.
    return (await new LinearTeam(this.#api, teamId).listStates()).map(({ id, name, color }) => ({ id, name, color }))
  }

  getActiveSprint() {
    return this.#team.findActiveCycle()
  }

  async assignToSprint(cycleNumber: string, issueKeys: string[]) {
    // Text that is not all digits sends no request and ends in the same error as a number without
    // a cycle.
    const cycleId = /^\d+$/.test(cycleNumber) && (await this.#team.findCycleId(Number(cycleNumber)))
    if (!cycleId) throw new Error(`Cycle ${cycleNumber} not found for team ${this.#teamKey}`)
    for (const number of issueKeys.map(numberOfIdentifier)) {
      // A key without digits at its end gives 0, which is no issue number.
      if (number > 0) await this.#update(await this.#idOf(number), { cycleId })
    }
  }

  async #move({ issueNumber, expectedStatus, newStatus }: Move): Promise<ConditionalStatusChangeResult> {
    const stateId = await this.#findStateId(newStatus)
    // The target is settled before the issue is read, so an unknown status costs no lookup of the
    // issue and changes nothing.
    if (!stateId) return statusNotConfigured(newStatus)
    const { id, state } = await this.#findIssue<{ id: string; state: { name: string } }>(
      issueNumber,
      'id state { name }',
    )
    // Differences in case do not count: expecting "to do" matches "To Do". If the issue stands at
    // "Done" instead, it is left alone and the caller learns its actual status.
    if (expectedStatus !== undefined && !equalsIgnoringCase(state.name, expectedStatus))
      return { updated: false, currentStatus: state.name }
    await this.#update(id, { stateId })
    // Gives the status as the caller wrote it, not as Linear spells it.
    return { updated: true, currentStatus: newStatus }
  }

  async #findStateId(status: string): Promise<string | undefined> {
    const isWanted = ({ name }: WorkflowState) => normalizeStatus(name) === normalizeStatus(status)
    // An id from the configuration wins and saves the request for the states. Otherwise both names
    // are normalized before they are compared, so small differences in writing still match.
    return configuredStatusId(this.#params, status) || (await this.#team.listStates()).find(isWanted)?.id
  }

  /**
   * Each mutation takes one label. If one fails, the labels before it stay changed and those after
   * it are not tried.
   */
  async #changeLabels(mutation: 'issueAddLabel' | 'issueRemoveLabel', number: number, labels: string[]): Promise<void> {
    const id = await this.#idOf(number)
    for (const label of labels) {
      const labelId = await this.#team.resolveLabelId(label)
      await this.#api.mutate(`${mutation}(id: $id, labelId: $labelId)`, {
        id: ['String!', id],
        labelId: ['String!', labelId],
      })
    }
  }

  async #listBlockers(number: number) {
    const selection = `type issue { ${RELATED_FIELDS} }`
    const { id, identifier } = await this.#findIssue<{ id: string; identifier: string }>(number, 'id identifier')
    // Reads all relations page by page, unlike a card, which holds only the first few.
    return blockersOf(identifier, await this.#listOfIssue<Relation>(id, 'inverseRelations', selection))
  }

  /** The team's issues that pass `filter`, in board order. */
  async #listIssues<T extends CommonFields>(
    filter: string,
    selection: string,
    variables: Variables,
    part: Pick<ListQuery<T>, 'orderBy' | 'needsMore'> = {},
  ): Promise<T[]> {
    // `filter` may use only variables that the caller passes along, besides `$teamId`.
    const issues = await this.#api.list<T>(
      { field: 'issues', filter: `${IN_TEAM}, ${filter}`, selection, ...part },
      { teamId: ['ID', this.#teamId], ...variables },
    )
    // One issue at a time, which keeps the extra requests from going out all at once. Most need
    // none if their nested lists are short.
    for (const issue of issues) await this.#completeLists(issue)
    // Comes last, as the order of reading may follow the last change. The lowest position is
    // first.
    return issues.sort((a, b) => a.sortOrder - b.sortOrder)
  }

  async #findIssue<T>(number: number, selection: string): Promise<T> {
    // A number occurs once within a team, so one place is enough, and a larger page would count
    // more against Linear's limit.
    const [issue] = await this.#api.list<T>(
      { field: 'issues', filter: `${IN_TEAM}, number: { eq: $number }`, selection, pageSize: 1 },
      { teamId: ['ID', this.#teamId], number: ['Float!', number] },
    )
    if (!issue) throw new IssueNotFoundError(number)
    return issue
  }

  /** Only the first labels and children come with an issue, and a label comes as it was first written. */
  async #completeLists({ id, labels, children }: CommonFields): Promise<void> {
    // Ten entries may be all or just the first of more, so a full page is read again from the
    // start; nine are known to be complete.
    if (labels.nodes.length === NESTED_PAGE_SIZE) labels.nodes = await this.#listOfIssue(id, 'labels', 'name')
    // Follows the reading above, so that labels from the full list get the configured spelling
    // too.
    for (const label of labels.nodes) label.name = spellLabel(label.name, this.#params)
    // Cards ask for a single child and so never reach this size.
    if (children.nodes.length === NESTED_PAGE_SIZE) children.nodes = await this.#listOfIssue(id, 'children', 'id')
  }

  /**
   * Reads every page of a list that belongs to one issue, at the client's default page size.
   */
  #listOfIssue<T>(id: string, field: string, selection: string): Promise<T[]> {
    return this.#api.list({ parent: 'issue(id: $id)', field, selection }, { id: ['String!', id] })
  }

  /**
   * In `input`, null clears a field and undefined leaves it unchanged.
   */
  async #update(id: string, input: object): Promise<void> {
    await this.#api.mutate('issueUpdate(id: $id, input: $input)', {
      id: ['String!', id],
      input: ['IssueUpdateInput!', input],
    })
  }

  async #idOf(number: number): Promise<string> {
    // Costs a request each time and throws when the team has no such issue, so a change to an
    // unknown number stops before its mutation.
    return (await this.#findIssue<{ id: string }>(number, 'id')).id
  }

  /** Any text that is no user id stands for the signed-in user. */
  #userIdOf(assignee: string): string | undefined {
    // Without an account id the result is undefined, which leaves a new issue's assignee out of
    // the input.
    return UUID.test(assignee) ? assignee : this.#accountId || undefined
  }
}
