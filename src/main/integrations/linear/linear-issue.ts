/*
 * Holds the GraphQL selections for Linear's issues, cards and comments, the types of what they
 * return, and the functions that turn those answers into the app's own shapes. A selection and its
 * interface must change together, since nothing checks one against the other at run time. The
 * functions send no requests and work on nodes that were fetched before, so an incomplete nested
 * list stays incomplete in the result. Whether an issue counts as open or closed is decided in one
 * place, from the type of its workflow state.
 */
import type { BoardItem, Issue, IssueComment, TrackerParams } from '@shared/issues'
import { parentNumberOf, relatedNumberOf, uriOfCard } from '../contracts/remote-tracker-rules'

/** The number of labels and children read with an issue. Linear's rate limit counts each place, even an empty one. */
export const NESTED_PAGE_SIZE = 10
/**
 * These places are shared by relations of every type, not just by blockers.
 */
const NESTED_BLOCKERS = 5

/**
 * Has no issue number, which is worked out from the identifier, because that also tells the team.
 */
export const RELATED_FIELDS = 'identifier title state { name type }'
/**
 * Leaves out the parent and children, which a card and an issue each select in their own way.
 */
const COMMON_FIELDS = `id identifier number title url createdAt sortOrder state { name type }
  labels(first: ${NESTED_PAGE_SIZE}) { nodes { name } }`
/**
 * One child is enough to show that a card is an epic.
 */
export const CARD_FIELDS = `${COMMON_FIELDS} parent { title identifier url } children(first: 1) { nodes { id } }
  inverseRelations(first: ${NESTED_BLOCKERS}) { nodes { type issue { ${RELATED_FIELDS} } } }`
/**
 * A full page of children tells the tracker to read the whole list separately.
 */
export const ISSUE_FIELDS = `${COMMON_FIELDS} description updatedAt assignee { displayName isMe } parent { id identifier }
  children(first: ${NESTED_PAGE_SIZE}) { nodes { id } }`
export const COMMENT_FIELDS =
  'id body user { displayName name } externalUser { displayName name } createdAt updatedAt url'

export interface WorkflowState {
  name: string
  type: string
}

export interface RelatedIssue {
  identifier: string
  title: string
  state: WorkflowState
}

export interface Relation {
  /**
   * Only "blocks" matters here; relations of another type are dropped by `blockersOf`.
   */
  type: string
  issue: RelatedIssue
}

export interface CommonFields {
  id: string
  identifier: string
  number: number
  title: string
  url: string
  createdAt: string
  /** The position within the board's column. */
  sortOrder: number
  state: WorkflowState
  labels: { nodes: { name: string }[] }
  /**
   * Holds at most one entry on a card, so its length is no count of the children there.
   */
  children: { nodes: { id: string }[] }
}

export interface LinearCard extends CommonFields {
  parent: { title: string; identifier: string; url: string } | null
  /**
   * Seen from the other side: `issue` in each node is the one that blocks this card.
   */
  inverseRelations: { nodes: Relation[] }
}

export interface LinearIssue extends CommonFields {
  description: string | null
  updatedAt: string
  assignee: { displayName: string; isMe: boolean } | null
  parent: { id: string; identifier: string } | null
}

/**
 * The author is left out because `toComment` works it out from the two users.
 */
export interface LinearComment extends Omit<IssueComment, 'author'> {
  user: { displayName: string; name: string } | null
  /** Wrote at a connected service: a stranger at GitHub, or a colleague in the team's Slack. Linear does not tell which. */
  externalUser: LinearComment['user']
}

/**
 * Goes by the type and not the name, so a team can rename its states freely: "Shipped" of type
 * "completed" is CLOSED. A type that is not listed counts as OPEN.
 */
export function stateOf({ type }: WorkflowState): Issue['state'] {
  return ['completed', 'canceled', 'duplicate'].includes(type) ? 'CLOSED' : 'OPEN'
}

/** 12 for "ABC-12"; 0 without digits at the end. */
export function numberOfIdentifier(identifier: string): number {
  return Number(/\d+$/.exec(identifier)?.[0] ?? 0)
}

/** The issues that block the one with this identifier and these inverse relations. */
export function blockersOf(identifier: string, relations: Relation[]): { number: number; state: WorkflowState }[] {
  // The filter drops identifiers without a number, but a blocker from another team stays in and
  // gets the number 0. Its state still counts.
  return relations
    .filter(({ type, issue }) => type === 'blocks' && numberOfIdentifier(issue.identifier) > 0)
    .map(({ issue }) => ({ number: relatedNumberOf(identifier, issue.identifier), state: issue.state }))
}

export function toIssue(issue: LinearIssue): Issue {
  // Without an assignee `isMe` is undefined, so the comparison with false keeps an unassigned
  // issue from being marked as somebody else's.
  return {
    ...commonFields(issue),
    id: issue.id,
    body: issue.description ?? '',
    state: stateOf(issue.state),
    assignee: issue.assignee?.displayName ?? '',
    ...(issue.assignee?.isMe === false && { isAssignedToOther: true }),
    parent_id: issue.parent?.id ?? null,
    child_ids: issue.children.nodes.map(({ id }) => id),
    updated_at: issue.updatedAt,
    provider: 'linear',
  }
}

export function toBoardItem(card: LinearCard, params: TrackerParams): BoardItem {
  const { identifier, children, parent, inverseRelations } = card
  // A single open blocker is enough, and one from another team counts too, as its number is not
  // looked at.
  const isBlocked = blockersOf(identifier, inverseRelations.nodes).some(({ state }) => stateOf(state) === 'OPEN')
  // The optional keys are missing, not false or null, when they do not apply: spreading false or
  // null adds nothing.
  return {
    ...commonFields(card),
    ...uriOfCard(params, 'linear', identifier),
    ...(children.nodes.length > 0 && { issuetype: 'Epic' }),
    ...(isBlocked && { is_blocked: true }),
    ...(parent && { parent_title: parent.title, parent_key: parent.identifier, parent_url: parent.url }),
  }
}

export function toComment({ user, externalUser, ...comment }: LinearComment): IssueComment {
  const author = user ?? externalUser
  // An empty display name also falls back to the name, which `??` would not do.
  const name = author?.displayName || author?.name || ''
  return { ...comment, author: externalUser ? `${name} (has no Linear account)` : name }
}

function commonFields({ number, identifier, title, url, state, labels, createdAt, parent }: LinearCard | LinearIssue) {
  return {
    ...{ number, key: identifier, title, url, status: state.name, created_at: createdAt },
    labels: labels.nodes.map(({ name }) => name),
    ...parentNumberOf(identifier, parent?.identifier),
  }
}
