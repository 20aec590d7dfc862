import type { AgentRuntime } from '@shared/agent-sessions'

/** Copies the usage of one runtime's sessions from the agent's own records into the database. */
export interface Ingestion {
  /** `records` is the folder where the agent writes, when that is not the usual one. */
  register(sessionId: string, directory: string, records?: string): void
  /** Ingests the session a last time. */
  unregister(sessionId: string): void
  /** Ingests a session now, registered or not. Resolves to whether it was found and stored. */
  reingest(sessionId: string): Promise<boolean>
}

export type Ingestions = Partial<Record<AgentRuntime, Ingestion>>

/** Called after an ingest, with the end time of the session's latest request. */
export type OnIngested = (maxLastRequestEndAt: string) => void

/** Varies a delay by 10 %, so that sessions registered together are not ingested together. */
export function fuzzInterval(delayMs: number): number {
  return delayMs * (0.9 + Math.random() * 0.2)
}
