/*
 * Turns progress into lists of steps with a `complete` flag, in display order: one list from the
 * four flags of an opening project, one from the boot stages.
 */
import { ALL_BOOT_STAGES, type BootState } from '@shared/boot-stages'

export interface LaunchStep {
  key: string
  label: string
  complete: boolean
}

/** The progress of a project window that opens. */
export interface LaunchPhases {
  projectOpened: boolean
  repositoryLoaded: boolean
  configurationSynced: boolean
  agentsRestored: boolean
}

export const initialLaunchPhases: LaunchPhases = {
  projectOpened: false,
  repositoryLoaded: false,
  configurationSynced: false,
  agentsRestored: false,
}

export function launchSteps(phases: LaunchPhases): LaunchStep[] {
  // Keys and flags are named differently: `opening` follows `projectOpened`, while `project`
  // follows `repositoryLoaded`.
  return [
    { key: 'opening', label: 'Validating Git repository', complete: phases.projectOpened },
    { key: 'project', label: 'Loading project', complete: phases.repositoryLoaded },
    { key: 'configuration', label: 'Syncing configuration', complete: phases.configurationSynced },
    { key: 'agents', label: 'Restoring agents', complete: phases.agentsRestored },
  ]
}

export function bootStageSteps({ stages }: BootState): LaunchStep[] {
  // Only the status 'complete' ticks a step. A stage in any other state counts as open.
  return ALL_BOOT_STAGES.map(({ key, label }) => ({ key, label, complete: stages[key] === 'complete' }))
}
