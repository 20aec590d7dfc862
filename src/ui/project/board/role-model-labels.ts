import type { GlobalSettings } from '@ui/settings'
import type { QueueGroupKey } from './queue-groups'

export type RoleModelLabels = Partial<Record<QueueGroupKey, string | null>>

type ModelSettings = Pick<GlobalSettings, 'preferredModel' | 'workerModel' | 'reviewerModel' | 'humanReviewModel'>

/** Names the model of a column's agents where it is not the one that all others use. */
export function buildRoleModelLabels(settings: ModelSettings | null): RoleModelLabels {
  const preferred = parseModelPreference(settings?.preferredModel)
  const label = (choice: string | undefined) => {
    const own = parseModelPreference(choice)
    return !own || (own.provider === preferred?.provider && own.model === preferred.model) ? null : own.model
  }
  return {
    in_progress: label(settings?.workerModel),
    reviewer: label(settings?.reviewerModel),
    'human-review': label(settings?.humanReviewModel),
  }
}

/** A choice of model is stored as JSON; nothing when it names no provider or no model. */
function parseModelPreference(text: string | undefined): { provider: string; model: string } | undefined {
  try {
    const { provider, model } = JSON.parse(text || '{}')
    return provider && model ? { provider, model } : undefined
  } catch {
    return undefined
  }
}
