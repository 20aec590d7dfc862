import { agentModelLabel, type ModelSettings, normalizeModelChoice } from '@shared/models'
import type { QueueGroupKey } from './queue-groups'

export type RoleModelLabels = Partial<Record<QueueGroupKey, string | null>>

/** The model label of each column whose role has a model other than the preferred one. */
export function buildRoleModelLabels(settings: ModelSettings | null): RoleModelLabels {
  const preferred = normalizeModelChoice(settings?.preferredModel)
  const label = (choice: string | undefined) =>
    normalizeModelChoice(choice) === preferred ? null : (agentModelLabel(choice) ?? null)
  return {
    in_progress: label(settings?.workerModel),
    reviewer: label(settings?.reviewerModel),
    'human-review': label(settings?.humanReviewModel),
  }
}
