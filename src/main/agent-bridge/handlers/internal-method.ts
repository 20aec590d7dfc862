import type { Agents, Sandboxes } from '@main/agents'
import type { ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import type { RenderMermaid } from '@main/core/diagrams/render-mermaid'
import type { BroadcastIvraEvent, PresentRuns } from '@main/core/events/tab-events'
import type { Providers } from '@main/integrations'
import type { ResolveWorkBase } from '@main/projects'

/** A bridge method that needs no tracker. Each names the arguments it takes; they have been checked against the tool table. */
export type InternalMethod = (params: never) => Promise<unknown>

export interface InternalNeeds {
  connection: DatabaseConnection
  registry: ServiceRegistry
  agents: Pick<
    Agents,
    | 'start'
    | 'end'
    | 'unreadOf'
    | 'askStructuredChoice'
    | 'askPermission'
    | 'askToAllow'
    | 'userActs'
    | 'rejectPendingMcpQuestion'
    | 'storeTabStatus'
  >
  sandboxes: Pick<Sandboxes, 'syncFromSandbox' | 'syncUpstream'>
  providers: Pick<Providers, 'matchWorktreeRemotes' | 'loginFor' | 'readIssueNaming' | 'withSourceControl'>
  broadcastIvraEvent: BroadcastIvraEvent
  presentRuns: PresentRuns
  resolveWorkBase: ResolveWorkBase
  renderMermaid: RenderMermaid
  /** An agent has reported its status; Slack notifications pass it on. */
  onStatusUpdate(tabId: string, message: string): void
}
