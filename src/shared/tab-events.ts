/** Tells windows that something happened to a tab, an issue, the board or the usage data. */
export interface IvraEvent {
  /** Empty when the event is not tied to one tab. */
  tabId: string
  /** The run of the tab's agent that the event comes from, if any. */
  runId?: string
  /** "ivra.v1." and the event's name; agents may send names that nobody knows. */
  type: string
  body: Record<string, unknown>
}
