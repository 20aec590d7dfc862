import type { ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import type { BroadcastIvraEvent } from '@main/core/events/tab-events'
import type { Providers } from '@main/integrations'
import type { ResolveWorkBase } from '@main/projects'
import { errorMessageOf } from '@shared/error-message'
import type { PrStep, PrStepProgress } from '@shared/pull-requests'
import type { Sandboxes } from '../isolation/sandbox/create-sandboxes'

export interface FlowNeeds {
  registry: ServiceRegistry
  connection: DatabaseConnection
  providers: Providers
  resolveWorkBase: ResolveWorkBase
  broadcastIvraEvent: BroadcastIvraEvent
  sandboxes: Pick<Sandboxes, 'usesSandbox' | 'syncFromSandbox'>
}

/** One run of the create or update flow. */
export interface Flow extends FlowNeeds {
  tabId: string
  worktreePath: string
  /** Tells the window that asked. */
  report(progress: Omit<PrStepProgress, 'tabId'>): void
}

type Outcome = Partial<Omit<PrStepProgress, 'tabId' | 'step' | 'message'>>

export const SKIPPED: Outcome = { status: 'skipped' }

/** Runs a step and reports how it ended: "done" unless its outcome says otherwise. A failure is thrown on. */
export async function runStep<T extends Outcome | undefined>(
  { report }: Flow,
  step: PrStep,
  work: () => Promise<T>,
): Promise<T> {
  try {
    const outcome = await work()
    report({ step, status: 'done', ...outcome })
    return outcome
  } catch (error) {
    report({ step, status: 'error', message: errorMessageOf(error) })
    throw error
  }
}
