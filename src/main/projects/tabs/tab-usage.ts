import type { TabRow } from '../records/tab-record'

/** Reports changes of tabs to the usage records. For a tab without a session, the operations do nothing. */
export interface TabUsage {
  startRecording(tab: TabRow): void
  stopRecording(tab: TabRow): void
  /** Counts the session towards the issue that was dispatched to the tab, once both are known. */
  linkDispatchedIssue(tabId: string): void
  /** Counts the session towards an issue that it has created, unless the tab has stored a created issue already. */
  linkCreatedIssue(tabId: string, issueNumber: number): void
  /** Copies the tab's command and worktree into the session's issue links. */
  updateLinks(tabId: string): void
  /** The reports name a session without an issue by its tab. */
  renameSession(tab: TabRow, name: string): void
}
