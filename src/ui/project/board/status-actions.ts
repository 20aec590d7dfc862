import type { WorkflowSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import { resolveRoleStatusDisplayNames } from '@shared/workflow-statuses'

/** The action that a card offers in a status. */
export interface ActionInfo {
  role: string
  label: string
  action?: 'human-review'
}

export const QUEUE_ACTIONS = new Map<string, ActionInfo>([
  ['worker', { label: 'Start', role: 'worker' }],
  ['reviewer', { label: 'Start', role: 'reviewer' }],
  ['in_progress', { label: 'Restart', role: 'worker' }],
  ['human-review', { label: 'Review', role: 'human-review', action: 'human-review' }],
])

/** By status name. */
export function buildActionableStatuses({ workflow }: { workflow: WorkflowSchema | null }): Map<string, ActionInfo> {
  const actions = new Map<string, ActionInfo>()
  for (const key of Object.keys(workflow?.queue ?? {})) {
    const action = QUEUE_ACTIONS.get(key)
    if (!action) continue
    for (const status of resolveRoleStatusDisplayNames(workflow ?? undefined, key)) actions.set(status, action)
  }
  return actions
}
