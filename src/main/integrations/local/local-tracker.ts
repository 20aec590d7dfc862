/*
 * Implements the issue tracker contract on SQLite tables, with one instance bound to one project
 * through the id that its queries filter by. Reads put a condition and an order behind a shared
 * SELECT, and the rows then pass through toIssue or #toCard to become the shared types. Changes to
 * an existing issue mostly go through #update, which also renews updated_at, and #change turns a
 * missing issue into an error. Callers name statuses, which #statusId resolves to row ids before
 * anything is written. Relations are given as node ids, which #numberOf checks against the
 * project.
 */
import type { DatabaseConnection, SqlValue } from '@main/core/database/connection'
import { uuidv7 } from '@main/core/uuid'
import type {
  BoardItem,
  ChildIssueState,
  ConditionalStatusChangeResult,
  DoneItem,
  Issue,
  IssueComment,
  OpenBlocker,
  StatusChangeResult,
} from '@shared/issues'
import {
  type ConditionalStatusChange,
  IssueNotFoundError,
  type IssueTrackerProvider,
  type NewIssueOptions,
  type StatusChange,
} from '../contracts/issue-tracker'
import { alreadyOnBoard } from '../contracts/remote-tracker-rules'
import { buildIvraUri } from '../issue-registry/issue-uri'
import { writeAttachment } from './attachment'

interface LocalTrackerOptions {
  connection: DatabaseConnection
  repositoryWindowId: string
  /** The directory to which attachments are written. */
  workingDirectory: string
  /**
   * Narrows getDoneItems only; the board and the lists by status ignore it.
   */
  label?: string
  /** The name of the status for issues that are created without one. */
  readyStatus(): string | undefined
}

/**
 * Keyed by the exact status name, so a renamed status loses its colour and gets the grey fallback
 * of discoverStatuses.
 */
const STATUS_COLORS: Record<string, string> = {
  'To Do': '#969696',
  'In Progress': '#3D7BF8',
  'In Review': '#8b5cf6',
  'Human Review': '#22c55e',
  Done: '#969696',
}

/**
 * The joins to status and state are inner, so an issue without a status row drops out of every
 * query built on this. The parent is a left join, so top-level issues stay, with null in the
 * parent columns.
 */
const SOURCE = `local_issues AS issue
  JOIN local_issue_statuses AS status ON status.id = issue.status_id
  JOIN local_issue_states AS state ON state.id = status.state_id
  LEFT JOIN local_issues AS parent ON parent.id = issue.parent_id`

/** The "+" keeps SQLite from using the index by number, with which it would read the whole project for each issue. */
const ISSUES = `SELECT issue.*, status.name AS status, state.name AS state, parent.number AS parent_number,
    (SELECT json_group_array(id) FROM (
      SELECT id FROM local_issues AS child
      WHERE child.repository_window_id = issue.repository_window_id AND child.parent_id = issue.id ORDER BY +number
    )) AS child_ids
  FROM ${SOURCE} WHERE issue.repository_window_id = ?`

/**
 * Leaves out the body and the child ids, which a card does not show. Like ISSUES it ends in an
 * open WHERE, so callers append "AND …" and bind the project id first.
 */
const CARDS = `SELECT issue.number, issue.title, issue.issuetype, issue.rank, issue.labels, issue.created_at,
    issue.updated_at, status.name AS status, parent.number AS parent_number, parent.title AS parent_title
  FROM ${SOURCE} WHERE issue.repository_window_id = ?`

/**
 * Compares whole labels, so "ivra" does not match "ivra-old". json_each raises an error on
 * malformed JSON, which would fail the whole list because of one row, so such a row counts as
 * having no labels.
 */
const HAS_LABEL = `EXISTS (
  SELECT 1 FROM json_each(iif(json_valid(issue.labels), issue.labels, '[]')) WHERE value = ?)`

/**
 * An issue without a rank is placed as if it had been ranked by its number: issue 3 counts as
 * 3072. Equal ranks occur because each column starts at 1024, and the number then keeps the order
 * stable.
 */
const BOARD_ORDER = 'ORDER BY coalesce(issue.rank, issue.number * 1024.0), issue.number'

/** Keeps a project's issues in the application's own database. */
export class LocalTracker implements IssueTrackerProvider {
  readonly #connection: DatabaseConnection
  readonly #projectId: string
  readonly #workingDirectory: string
  readonly #label: string | undefined
  readonly #readyStatus: LocalTrackerOptions['readyStatus']

  constructor({ connection, repositoryWindowId, workingDirectory, label, readyStatus }: LocalTrackerOptions) {
    this.#connection = connection
    this.#projectId = repositoryWindowId
    this.#workingDirectory = workingDirectory
    this.#label = label
    this.#readyStatus = readyStatus
  }

  async listIssuesByStatus(status: string): Promise<Issue[]> {
    this.#statusId(status) // Throws for an unknown status, which would otherwise look like an empty column.
    // Filters by name and not by the id found above, so issues in a second status of the same name
    // are listed too.
    const sql = `${ISSUES} AND status.name = ? ${BOARD_ORDER}`
    return this.#connection.queryAll<IssueRow>(sql, this.#projectId, status).map(toIssue)
  }

  async getIssue(number: number): Promise<Issue> {
    const row = this.#connection.queryOne<IssueRow>(`${ISSUES} AND issue.number = ?`, this.#projectId, number)
    if (!row) throw new IssueNotFoundError(number)
    return toIssue(row)
  }

  /** Also returns open issues in other statuses, which could be found nowhere else. */
  async getBoardItems(statuses: string[]): Promise<BoardItem[]> {
    // Without this, the OPEN half of the condition would still return every open issue of the
    // project.
    if (statuses.length === 0) return []
    const sql = `${CARDS} AND (state.name = 'OPEN' OR status.name IN (SELECT value FROM json_each(?))) ${BOARD_ORDER}`
    // The names travel as one JSON array, so the statement keeps two placeholders however many
    // statuses are asked for.
    const rows = this.#connection.queryAll<CardRow>(sql, this.#projectId, JSON.stringify(statuses))
    return rows.map((row) => this.#toCard(row))
  }

  /** Selects by the CLOSED state, because a workflow may rename its last status. */
  async getDoneItems(limit: number, offset: number): Promise<DoneItem[]> {
    const labelled = this.#labelled()
    const rows = this.#connection.queryAll<CardRow>(
      `${CARDS} AND state.name = 'CLOSED' ${labelled.sql}
       ORDER BY issue.updated_at DESC, issue.number DESC LIMIT ? OFFSET ?`,
      ...[this.#projectId, ...labelled.values, limit, offset],
    )
    return rows.map((row) => ({ ...this.#toCard(row), updated_at: row.updated_at }))
  }

  async createIssue(title: string, body: string, options: NewIssueOptions = {}) {
    const { assignees = [], labels = [], issuetype = 'Task', status, parentId } = options
    const id = uuidv7()
    // An unknown name throws here, before anything is stored.
    const statusId = this.#statusId(status || this.#readyStatus() || 'To Do')
    // Called only for its check: the parent must exist in this project, or the insert is not
    // reached.
    if (parentId) this.#numberOf(parentId)
    // Number and rank are worked out inside the insert itself, so no other issue can take the
    // number in between. The aggregate gives one row even for an empty project, which starts at
    // number 1 and rank 1024. If the highest rank in the column is 3072, the new issue gets 4096
    // and goes to the bottom.
    const { number, key } = this.#connection.queryOne(
      `INSERT INTO local_issues
         (id, repository_window_id, title, body, status_id, issuetype, parent_id, assignee, labels, number, key, rank)
       SELECT ?, ?, ?, ?, ?, ?, ?, ?, ?, next.number, 'ISSUE-' || next.number, next.rank
       FROM (
         SELECT coalesce(max(number), 0) + 1 AS number,
           coalesce(max(rank) FILTER (WHERE status_id = ?), 0) + 1024 AS rank
         FROM local_issues WHERE repository_window_id = ?
       ) AS next
       RETURNING number, key`,
      ...[id, this.#projectId, title, body, statusId, issuetype, parentId || null],
      ...[assignees[0] ?? '', JSON.stringify(labels), statusId, this.#projectId],
    ) as { number: number; key: string }
    return { number, key, node_id: id, url: '' }
  }

  async editIssue(number: number, { title, body }: { title?: string; body?: string }) {
    // An omitted field is bound as null, for which coalesce keeps the stored value. An empty
    // string is not null, so it does clear the field.
    this.#change(number, 'title = coalesce(?, title), body = coalesce(?, body)', title ?? null, body ?? null)
  }

  /**
   * Only the first name is kept, as the table holds one assignee; an empty list clears it.
   */
  async assignIssue(number: number, [assignee = '']: string[]) {
    this.#change(number, 'assignee = ?', assignee)
  }

  async addLabel(number: number, labels: string[]) {
    // The Set keeps the first occurrence, so existing labels stay in place and new ones follow.
    // For a missing issue the old labels read as an empty list, and #change then throws.
    this.#change(number, 'labels = ?', JSON.stringify([...new Set([...this.#labelsOf(number), ...labels])]))
  }

  async removeLabel(number: number, labels: string[]) {
    const kept = this.#labelsOf(number).filter((label) => !labels.includes(label))
    this.#change(number, 'labels = ?', JSON.stringify(kept))
  }

  async closeIssue(number: number): Promise<undefined> {
    // There may be another from before, which the workflow no longer has.
    const closed = this.#connection.queryOne<{ id: string }>(
      `SELECT status.id FROM local_issue_statuses AS status JOIN local_issue_states AS state ON state.id = state_id
       WHERE status.repository_window_id = ? AND state.name = 'CLOSED'
       ORDER BY status.workflow_id IS 'done' DESC, status.rowid DESC`,
      this.#projectId,
    )
    // The status with workflow id "done" is preferred, then the one added last. A project without
    // any CLOSED status leaves the issue as it was.
    if (closed) this.#change(number, 'status_id = ?', closed.id)
  }

  /**
   * Takes the ranks of the two neighbours and stores their midpoint, so no other issue is
   * rewritten. A missing neighbour is assumed 2048 away: null and 1024 give 0, 1024 and 2048 give
   * 1536, 2048 and null give 3072. With neither, the result is 1024, the rank of a first issue.
   */
  async reorderIssue(number: number, rankAbove: number | null, rankBelow: number | null) {
    const above = rankAbove ?? (rankBelow === null ? 0 : rankBelow - 2048)
    const below = rankBelow ?? above + 2048
    this.#change(number, 'rank = ?', (above + below) / 2)
  }

  async setIssueStatus(changes: StatusChange[]) {
    const results: Record<string, StatusChangeResult> = {}
    // Resolves all names before the first update, so an unknown status throws while every issue is
    // still in its old place.
    const moves = changes.map((change) => ({ ...change, statusId: this.#statusId(change.status) }))
    for (const { issueNumber, status, statusId, comment } of moves) {
      // Writes the status and not the rank, so an issue takes its old rank along into the new
      // column. A missing issue is only reported in its result, and its comment is dropped.
      const found = this.#update(issueNumber, 'status_id = ?', statusId)
      if (found && comment) this.#addComment(issueNumber, comment)
      results[issueNumber] = found
        ? { success: true, statusName: status }
        : { success: false, error: new IssueNotFoundError(issueNumber).message }
    }
    return results
  }

  async checkAndSetStatus(changes: ConditionalStatusChange[]) {
    const results: Record<string, ConditionalStatusChangeResult> = {}
    // Validate every status first: after an error half-way, a retry would find its own issues already claimed.
    const moves = changes.map((change) => ({
      ...change,
      expected: this.#statusId(change.expectedStatus),
      next: this.#statusId(change.newStatus),
    }))
    for (const { issueNumber, newStatus, expected, next } of moves) {
      // One statement, so that only one of two agents gets the issue.
      const { changes: moved } = this.#connection.run(
        `UPDATE local_issues SET status_id = ?, updated_at = datetime('now')
         WHERE repository_window_id = ? AND number = ? AND status_id = ?`,
        ...[next, this.#projectId, issueNumber, expected],
      )
      // The count is 1 for the agent that found the issue in the expected status and 0 otherwise.
      // The loser is told where the issue is now, or "unknown" if there is none with that number.
      results[issueNumber] = moved
        ? { updated: true, currentStatus: newStatus, statusName: newStatus }
        : { updated: false, currentStatus: this.#statusOf(issueNumber) ?? 'unknown' }
    }
    return results
  }

  async postIssueComment(number: number, body: string) {
    // #addComment does not look for the issue, so the check has to come before it.
    this.#assertExists(number)
    return { id: this.#addComment(number, body), url: '' }
  }

  async getComment(id: string): Promise<IssueComment> {
    const comment = this.#connection.queryOne<IssueComment>(`${COMMENTS} WHERE id = ?`, id)
    if (!comment) throw new Error(`Comment ${id} not found`)
    return comment
  }

  async listIssueComments(number: number): Promise<IssueComment[]> {
    // Tells a missing issue, which is an error, from one without comments, which gives an empty
    // list.
    this.#assertExists(number)
    // The rowid keeps comments with the same creation time in the order in which they were added.
    const sql = `${COMMENTS} WHERE repository_window_id = ? AND issue_number = ? ORDER BY created_at, rowid`
    return this.#connection.queryAll(sql, this.#projectId, number)
  }

  async addSubIssue(parentId: string, childId: string) {
    // Comes before the search for cycles, which starts at the parent itself and would report equal
    // ids as an issue that belongs to itself.
    assertDifferent(parentId, childId)
    const [parent, child] = [this.#numberOf(parentId), this.#numberOf(childId)]
    // Walks from the intended parent up to its topmost ancestor and looks for the child on the
    // way. If 1 is the parent of 2 and 2 of 3, putting 1 under 3 visits 3, 2 and 1, and is
    // refused. UNION drops ids already visited, so the walk ends even on a loop in the data.
    const isBelow = this.#connection.queryOne(
      `WITH RECURSIVE above (id) AS (
         SELECT ? UNION SELECT parent_id FROM local_issues JOIN above USING (id) WHERE parent_id IS NOT NULL
       ) SELECT 1 FROM above WHERE id = ?`,
      ...[parentId, childId],
    )
    if (isBelow) throw new Error(`Issue ${parent} belongs to issue ${child} already, and cannot be its parent`)
    // An issue has a single parent column, so this also takes the child away from an earlier
    // parent.
    this.#change(child, 'parent_id = ?', parentId)
  }

  /**
   * The outward issue blocks the inward one. Links hold issue numbers, so both ids are translated
   * first.
   */
  async linkIssues(outwardId: string, inwardId: string) {
    assertDifferent(outwardId, inwardId)
    const [blocker, waiting] = [this.#numberOf(outwardId), this.#numberOf(inwardId)]
    // Collects everything the blocker waits for, directly or through others. If 1 blocks 2 and 2
    // blocks 3, then 3 as a blocker of 1 yields 3, 2, 1 and is refused. The project filter is
    // needed because the same numbers occur in other projects.
    const waitsItself = this.#connection.queryOne(
      `WITH RECURSIVE before (number) AS (
         SELECT ? UNION SELECT outward_number FROM local_issue_links JOIN before ON inward_number = number
         WHERE repository_window_id = ?
       ) SELECT 1 FROM before WHERE number = ?`,
      ...[blocker, this.#projectId, waiting],
    )
    if (waitsItself) throw new Error(`Issue ${blocker} waits for issue ${waiting} already, and cannot block it`)
    this.#connection.run(
      `INSERT OR IGNORE INTO local_issue_links (repository_window_id, outward_number, inward_number) VALUES (?, ?, ?)`,
      ...[this.#projectId, blocker, waiting],
    )
  }

  /**
   * Includes closed blockers, unlike getOpenBlockers.
   */
  async getBlockerNumbers(number: number): Promise<number[]> {
    this.#assertExists(number)
    const sql = `SELECT outward_number AS number FROM local_issue_links
      WHERE repository_window_id = ? AND inward_number = ? ORDER BY outward_number`
    return this.#connection.queryAll<{ number: number }>(sql, this.#projectId, number).map((link) => link.number)
  }

  async getOpenBlockers(number: number): Promise<OpenBlocker[]> {
    this.#assertExists(number)
    return this.#connection.queryAll(
      `SELECT issue.number, status.name AS status
       FROM ${SOURCE} JOIN local_issue_links AS link
         ON link.repository_window_id = issue.repository_window_id AND outward_number = issue.number
       WHERE issue.repository_window_id = ? AND inward_number = ? AND state.name <> 'CLOSED' ORDER BY issue.number`,
      ...[this.#projectId, number],
    )
  }

  /**
   * The conditions on the parent exclude issues without one, despite the left join. There is no
   * check for existence, so an unknown number gives an empty list.
   */
  async getChildIssueStates(number: number): Promise<ChildIssueState[]> {
    return this.#connection.queryAll(
      `SELECT issue.number, state.name AS state, issue.title
       FROM ${SOURCE} WHERE parent.repository_window_id = ? AND parent.number = ? ORDER BY issue.number`,
      ...[this.#projectId, number],
    )
  }

  /** The user works alone here, so there is nobody else to assign, and comments name no author. */
  async listCollaborators() {
    return []
  }

  async uploadIssueAttachment(_number: number, data: string, fileName: string) {
    if (!this.#workingDirectory) throw new Error('There is no folder that the attachment could be written to')
    // The issue number is not used: the file is linked to an issue only where the caller puts the
    // returned path.
    return { url: await writeAttachment(this.#workingDirectory, fileName, Buffer.from(data, 'base64')) }
  }

  async addToProject(numbers: number[]) {
    return alreadyOnBoard(numbers)
  }

  async discoverProjects() {
    return [{ id: this.#projectId, number: 1, title: 'Local Project', url: '' }]
  }

  async discoverBoards() {
    return [{ id: '1', name: 'Local Board' }]
  }

  async discoverStatuses() {
    return this.#statuses().map(({ id, name }) => ({ id, name, color: STATUS_COLORS[name] ?? '#888' }))
  }

  async getActiveSprint() {
    return null
  }

  /**
   * Does nothing, in keeping with getActiveSprint, which reports no sprint.
   */
  async assignToSprint() {}

  /**
   * Spreading false adds no keys, so a card without a rank or parent lacks those fields instead of
   * holding null.
   */
  #toCard(row: CardRow): BoardItem {
    const { number, status, title, issuetype, rank, created_at, parent_number, parent_title } = row
    const key = `#${number}`
    return {
      number,
      key,
      ivraUri: buildIvraUri(this.#projectId, 'local', key),
      status,
      title,
      issuetype,
      ...(rank !== null && { rank }),
      created_at,
      labels: readLabels(row.labels),
      ...(parent_number !== null && { parent_number, parent_key: `#${parent_number}`, parent_title }),
    }
  }

  /**
   * Returns the condition together with its value, so the number of placeholders matches the bound
   * values with and without a label.
   */
  #labelled(): { sql: string; values: string[] } {
    return this.#label ? { sql: `AND ${HAS_LABEL}`, values: [this.#label] } : { sql: '', values: [] }
  }

  #change(number: number, assignments: string, ...values: SqlValue[]): void {
    if (!this.#update(number, assignments, ...values)) throw new IssueNotFoundError(number)
  }

  /** False when there is no such issue. */
  #update(number: number, assignments: string, ...values: SqlValue[]): boolean {
    const sql = `UPDATE local_issues SET ${assignments}, updated_at = datetime('now')
      WHERE repository_window_id = ? AND number = ?`
    return this.#connection.run(sql, ...values, this.#projectId, number).changes > 0
  }

  #addComment(number: number, body: string): string {
    const id = uuidv7()
    this.#connection.run(
      'INSERT INTO local_comments (id, issue_number, repository_window_id, body, author) VALUES (?, ?, ?, ?, ?)',
      ...[id, number, this.#projectId, body, ''],
    )
    return id
  }

  /** In the order of the board. */
  #statuses(): { id: string; name: string }[] {
    const sql = 'SELECT id, name FROM local_issue_statuses WHERE repository_window_id = ? ORDER BY sort_order, rowid'
    return this.#connection.queryAll(sql, this.#projectId)
  }

  /**
   * Matches the name exactly, including case. Where two statuses share a name, the first in board
   * order is taken.
   */
  #statusId(name: string): string {
    const statuses = this.#statuses()
    const status = statuses.find((status) => status.name === name)
    if (status) return status.id
    const known = statuses.map((status) => `"${status.name}"`).join(', ')
    throw new Error(`Unknown status: "${name}" for repository ${this.#projectId}, which has ${known}`)
  }

  /** Reads and writes without an await in between, or two agents could overwrite each other's labels. */
  #labelsOf(number: number): string[] {
    const sql = 'SELECT labels FROM local_issues WHERE repository_window_id = ? AND number = ?'
    return readLabels(this.#connection.queryOne<{ labels: string }>(sql, this.#projectId, number)?.labels)
  }

  #assertExists(number: number): void {
    if (this.#statusOf(number) === undefined) throw new IssueNotFoundError(number)
  }

  /**
   * Undefined stands for a missing issue, which #assertExists and checkAndSetStatus both build on.
   */
  #statusOf(number: number): string | undefined {
    const sql = `SELECT status.name FROM ${SOURCE} WHERE issue.repository_window_id = ? AND issue.number = ?`
    return this.#connection.queryOne<{ name: string }>(sql, this.#projectId, number)?.name
  }

  /** Throws for another project's issue: a link to it would point at the issue with that number here. */
  #numberOf(id: string): number {
    const sql = 'SELECT number FROM local_issues WHERE repository_window_id = ? AND id = ?'
    const issue = this.#connection.queryOne<{ number: number }>(sql, this.#projectId, id)
    if (!issue) throw new Error('Cannot link: one or both issues not found by node ID')
    return issue.number
  }
}

/** An issue that waits for itself would never be given to an agent. */
function assertDifferent(id: string, otherId: string): void {
  if (id === otherId) throw new Error('Cannot link an issue to itself')
}

/**
 * Declared below the class that uses it, which works because the methods read it only when called,
 * after the module has loaded. The aliases give the columns the field names of IssueComment, so
 * rows are returned without conversion.
 */
const COMMENTS = `SELECT id, body, author, created_at AS createdAt, updated_at AS updatedAt, '' AS url
  FROM local_comments`

/**
 * A row as SQLite returns it, with labels still as JSON text. For an issue without a parent,
 * parent_title is null despite its type, so parent_number has to be tested before it is read.
 */
interface CardRow {
  number: number
  title: string
  issuetype: string
  rank: number | null
  labels: string
  created_at: string
  updated_at: string
  status: string
  parent_number: number | null
  parent_title: string
}

interface IssueRow extends Omit<CardRow, 'parent_title'> {
  id: string
  key: string
  body: string
  state: Issue['state']
  assignee: string
  parent_id: string | null
  /**
   * JSON text that ISSUES builds with json_group_array, which gives "[]" for no children, so
   * toIssue can parse it without a fallback.
   */
  child_ids: string
}

/**
 * For an issue without a parent, parent_id stays as null while parent_number is left out.
 */
function toIssue(row: IssueRow): Issue {
  const { id, number, key, title, body, state, status, assignee, parent_id, parent_number, issuetype } = row
  return {
    ...{ id, number, key, title, body, state, status, assignee },
    labels: readLabels(row.labels),
    url: '',
    parent_id,
    ...(parent_number !== null && { parent_number }),
    child_ids: JSON.parse(row.child_ids),
    created_at: row.created_at,
    updated_at: row.updated_at,
    provider: 'local',
    issuetype,
  }
}

/**
 * Never throws: undefined, malformed JSON and values other than arrays all give an empty list, and
 * entries that are not strings are dropped. One damaged row thus cannot make a whole board
 * unreadable.
 */
function readLabels(text = '[]'): string[] {
  try {
    const labels: unknown = JSON.parse(text)
    return Array.isArray(labels) ? labels.filter((label) => typeof label === 'string') : []
  } catch {
    return []
  }
}
