/*
 * Turns a capability level and the completion flags into the onboarding checklist. The steps are
 * first marked as completed or skipped; the partition then picks those still to be done, and the
 * first of them is the active one. Both functions are pure and keep the order of the constant
 * list, so that order decides where the user is led next.
 */
import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'

export interface OnboardingStep {
  id: StepId
  /** The rung of the ladder that this step reaches. */
  level: CapabilityLevel
  label: string
  description: string
  completed: boolean
  /** Already true although a step before it is open. */
  skipped: boolean
}

type StepId = 'code-agent' | 'git' | 'repository' | 'team'

const ONBOARDING_STEPS: Pick<OnboardingStep, 'id' | 'level' | 'label' | 'description'>[] = [
  {
    id: 'code-agent',
    level: CapabilityLevel.CODE_AGENT,
    label: 'Install a coding agent',
    description: 'Ivra uses your existing Claude / OpenCode CLI, settings, and account.',
  },
  {
    id: 'git',
    level: CapabilityLevel.GIT,
    label: 'Please Install Git',
    description:
      'Ivra gives every agent its own Git branch and worktree, so their changes stay isolated, reviewable, and reversible.',
  },
  {
    id: 'repository',
    level: CapabilityLevel.REPOSITORY,
    label: 'Add a project',
    description: 'Open or clone a repository to start working',
  },
  { id: 'team', level: CapabilityLevel.TEAM, label: 'Set up your project', description: '' },
]

/**
 * Being skipped implies being completed: at level CODE_AGENT with `repository` true, that step is
 * both, while a `git` step that is false is neither and stays actionable.
 */
export function computeOnboardingSteps(level: CapabilityLevel, completed: Record<StepId, boolean>): OnboardingStep[] {
  return ONBOARDING_STEPS.map((step) => ({
    ...step,
    completed: completed[step.id],
    skipped: completed[step.id] && level < step.level,
  }))
}

/**
 * When nothing is left to do, the list is empty and the active step is null.
 */
export function partitionOnboardingSteps(steps: OnboardingStep[]) {
  const actionableSteps = steps.filter(({ completed, skipped }) => !completed && !skipped)
  return { actionableSteps, activeStep: actionableSteps[0] ?? null }
}
