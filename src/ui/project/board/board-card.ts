import type { BoardItem } from '@shared/issues'
import type { AgentTab } from '../agent-tab'
import type { QueueGroupKey } from './queue-groups'

/** An issue without a tab working on it. */
export interface IssueCard {
  kind: 'issue'
  item: BoardItem
  parent_number?: number
  /** Still to do, but labelled for an agent to take it. */
  dispatchQueued?: true
  /** A sub-issue whose epic is not on the board, so that only its own card can start it. */
  hasHiddenEpic?: true
  /** No column has its status, so no agent takes it until it is started, which moves it to the first column. */
  isOffBoard?: true
  /** A pairing session has its pull request. */
  isPaired?: true
  /** Why Ivra starts no more agents on it, for the user, who alone can start it again. */
  givenUpBecause?: string
}

/** An issue together with the tab working on it. */
export interface CombinedCard {
  kind: 'combined'
  item: BoardItem
  agent: AgentTab
  parent_number?: number
  /** The agent has not moved the issue yet. */
  inflight?: true
  /** The tab has no session yet. */
  isStarting?: true
}

/** A worker or reviewer tab without an issue, or a command tab whose issue is not shown. */
export interface IdleAgentCard {
  kind: 'agent-idle'
  agent: AgentTab
  /** Its session is being resumed before the board has been fetched. */
  isStarting?: true
}

/** A command tab without an issue. */
export interface EphemeralCard {
  kind: 'ephemeral'
  agent: AgentTab
}

export interface EpicCard {
  kind: 'epic'
  item: BoardItem
  subIssueCount?: number
  /** Some sub-issues are labelled and wait for an agent. */
  hasQueuedSubIssues?: true
  /** Those that wait in a worker's or reviewer's queue without the dispatch label. */
  dispatchableSubIssues?: Pick<BoardItem, 'number' | 'key' | 'title'>[]
}

export type BoardCard = IssueCard | CombinedCard | IdleAgentCard | EphemeralCard | EpicCard

/** The cards of each column. */
export type GroupedCards = Partial<Record<QueueGroupKey, BoardCard[]>>
