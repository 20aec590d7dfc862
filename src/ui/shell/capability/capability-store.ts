import { CapabilityLevel, CapabilityService } from '@shared/schema/havrindel/v1/capability_pb'
import { createStore } from '../create-store'
import { callsOf } from '../structured-calls'
import { computeOnboardingSteps, type OnboardingStep, partitionOnboardingSteps } from './onboarding-steps'

/** The names of the levels in messages. */
export const CAPABILITY_LABELS: Record<CapabilityLevel, string> = {
  [CapabilityLevel.UNSPECIFIED]: 'UNSPECIFIED',
  [CapabilityLevel.NONE]: 'NONE',
  [CapabilityLevel.LEGAL_AGREEMENT]: 'AGREEMENT',
  [CapabilityLevel.CODE_AGENT]: 'CODE_AGENT',
  [CapabilityLevel.GIT]: 'GIT',
  [CapabilityLevel.REPOSITORY]: 'REPOSITORY',
  [CapabilityLevel.TEAM]: 'TEAM',
  [CapabilityLevel.GUARDRAILS]: 'GUARDRAILS',
}

interface Capabilities {
  capabilityLevel: CapabilityLevel
  /** The level that the pages act on. */
  honoredCapabilityLevel: CapabilityLevel
  gitInstalled: boolean
  gitHasUserName: boolean
  gitHasUserEmail: boolean
  loading: boolean
  /** The level stays as it is: the board would replace the set-up before its files are committed. */
  isHeld: boolean
  /** The project's folder, empty for none; null until `init`, and nothing is asked before that. */
  repoPath: string | null
  steps: OnboardingStep[]
  actionableSteps: OnboardingStep[]
  activeStep: OnboardingStep | null

  init(repoPath?: string): Promise<void>
  /** Never rejects: after a failure the last known level stays. */
  refreshCapabilityLevel(): Promise<void>
}

const calls = callsOf(CapabilityService)
let asked = 0
let answered = 0

export const useIvraCapabilitiesStore = createStore<Capabilities>((set, get) => ({
  capabilityLevel: CapabilityLevel.UNSPECIFIED,
  honoredCapabilityLevel: CapabilityLevel.UNSPECIFIED,
  gitInstalled: false,
  gitHasUserName: false,
  gitHasUserEmail: false,
  loading: false,
  isHeld: false,
  repoPath: null,
  ...stepsAt(CapabilityLevel.UNSPECIFIED, { 'code-agent': false, git: false, repository: false, team: false }),

  async init(repoPath = '') {
    set({ repoPath })
    await get().refreshCapabilityLevel()
  },

  async refreshCapabilityLevel() {
    const { repoPath, isHeld } = get()
    if (repoPath === null || isHeld) return
    set({ loading: true })
    const turn = ++asked
    try {
      const answer = await calls.getCapabilityLevel({ repoPath })
      // A slow answer must not undo a newer one, and ask again for an agreement that was just accepted.
      if (turn < answered) return
      answered = turn
      if (get().isHeld) return set({ loading: false })
      set({
        capabilityLevel: answer.level,
        honoredCapabilityLevel: answer.level,
        gitInstalled: answer.gitInstalled,
        gitHasUserName: answer.gitHasUserName,
        gitHasUserEmail: answer.gitHasUserEmail,
        loading: false,
        ...stepsAt(answer.level, {
          'code-agent': answer.hasCodeAgent,
          git: answer.hasGit,
          repository: answer.hasRepositories,
          team: answer.hasTracker,
        }),
      })
    } catch {
      set({ loading: false })
    }
  },
}))

WindowBridge.onCapabilityLevelChanged(() => void useIvraCapabilitiesStore.getState().refreshCapabilityLevel())

function stepsAt(...state: Parameters<typeof computeOnboardingSteps>) {
  const steps = computeOnboardingSteps(...state)
  return { steps, ...partitionOnboardingSteps(steps) }
}
