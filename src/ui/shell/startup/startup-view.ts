import { allBootStagesComplete, type BootState } from '@shared/boot-stages'
import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import type { BootSnapshot } from '@shared/startup'
import { bootStageSteps, initialLaunchPhases, type LaunchStep, launchSteps } from './launch-steps'

export interface StartupState {
  /** The capability level that the main process last answered. */
  honoredLevel: CapabilityLevel
  /** Whether an answer is awaited. */
  loading: boolean
  snapshot: BootSnapshot | null
  isBootWindow: boolean
  boot: BootState
  /** There is a project at most in another window. */
  addProject: boolean
}

export type StartupView =
  | { kind: 'launch'; steps: LaunchStep[]; error?: { stepKey: string; message: string } }
  | { kind: 'loading' | 'agreement' | 'coding-agent' | 'git' | 'add-project' | 'nothing' }

/** The level to go by: the answered one, or until then the one that the start has found. */
export function startupLevel(state: Pick<StartupState, 'honoredLevel' | 'loading' | 'snapshot'>): CapabilityLevel {
  return isResolved(state) || !state.snapshot ? state.honoredLevel : state.snapshot.capabilityLevel
}

export function startupView(state: StartupState): StartupView {
  const { snapshot, boot } = state
  if (boot.error) {
    const { stageKey, message } = boot.error
    return { kind: 'launch', steps: bootStageSteps(boot), error: { stepKey: stageKey, message } }
  }

  // The snapshot ends the last stage, "Starting interface".
  const booting = state.isBootWindow && !(allBootStagesComplete(boot) && snapshot)
  if (!isResolved(state) && booting) return { kind: 'launch', steps: bootStageSteps(boot) }
  const opening: StartupView = { kind: 'launch', steps: launchSteps({ ...initialLaunchPhases, projectOpened: true }) }
  if (!isResolved(state) && snapshot?.primaryRepoId) return opening

  const level = startupLevel(state)
  if (level === CapabilityLevel.UNSPECIFIED && state.loading) return { kind: 'loading' }
  if (level < CapabilityLevel.LEGAL_AGREEMENT) return { kind: 'agreement' }
  if (level < CapabilityLevel.CODE_AGENT) return { kind: 'coding-agent' }
  if (level < CapabilityLevel.GIT) return { kind: 'git' }
  if (level < CapabilityLevel.REPOSITORY || state.addProject) return { kind: 'add-project' }
  return snapshot?.primaryRepoId ? opening : { kind: 'nothing' }
}

function isResolved({ honoredLevel, loading }: Pick<StartupState, 'honoredLevel' | 'loading'>) {
  return honoredLevel !== CapabilityLevel.UNSPECIFIED || !loading
}
