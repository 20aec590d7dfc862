import type { PrStep, PrStepProgress } from '@shared/pull-requests'
import type { PrFlowMode } from './pr-flows'

export interface PrFlowStep {
  id: PrStep
  status: 'pending' | PrStepProgress['status']
  label: string
  /** Why it failed. */
  reason?: string
}

const PENDING_LABELS: Record<PrStep, string> = {
  createIssue: 'Creating tracking issue…',
  syncSandbox: 'Syncing from sandbox…',
  createBranch: 'Creating branch…',
  stage: 'Staging all files…',
  commit: 'Committing changes…',
  push: 'Pushing to origin…',
  createPr: 'Creating pull request…',
}

const STEPS: Record<PrFlowMode, PrStep[]> = {
  create: ['createIssue', 'syncSandbox', 'createBranch', 'stage', 'commit', 'push', 'createPr'],
  update: ['stage', 'syncSandbox', 'commit', 'push'],
}

interface Situation {
  mode: PrFlowMode
  hasRemotes: boolean
  isSandboxed: boolean
  /** The steps that the main process has reported so far. */
  progress: PrStepProgress[]
  /** Why the request failed. */
  failure?: string
}

/** The rows of the dialog. A failure that no step has reported is laid on the step that was running. */
export function buildPrFlowSteps({ mode, hasRemotes, isSandboxed, progress, failure }: Situation): PrFlowStep[] {
  const steps = STEPS[mode].flatMap((id): PrFlowStep | [] => {
    const record = progress.findLast(({ step }) => step === id)
    // The window knows only the remotes of known hosts, but any origin is pushed to.
    const isExpected = id === 'push' ? hasRemotes : id !== 'syncSandbox' || isSandboxed
    if (!isExpected && (!record || record.status === 'skipped')) return []
    if (!record) return { id, status: 'pending', label: PENDING_LABELS[id] }
    if (record.status === 'error') return failedStep(id, record.message)
    return { id, status: record.status, label: doneLabel(record) }
  })
  if (failure === undefined || steps.some(({ status }) => status === 'error')) return steps
  const running = steps.find(({ status }) => status === 'pending') ?? steps.at(-1)
  return steps.map((step) => (step === running ? failedStep(step.id, failure) : step))
}

function failedStep(id: PrStep, reason?: string): PrFlowStep {
  const label = `${PENDING_LABELS[id].replace('…', '')} failed:`
  return { id, status: 'error', label, reason: reason || 'Unknown error' }
}

function doneLabel({ step, status, issueKey = '', branch = '', prNumber }: PrStepProgress): string {
  const isSkipped = status === 'skipped'
  return {
    createIssue: isSkipped ? `For issue ${issueKey}` : `Created tracking issue ${issueKey}`,
    syncSandbox: 'Synced from sandbox',
    createBranch: `${isSkipped ? 'On' : 'Created'} branch ${branch.length > 32 ? `${branch.slice(0, 29)}…` : branch}`,
    stage: 'Staged all files',
    commit: isSkipped ? 'Nothing to commit' : 'Committed changes',
    push: isSkipped ? 'Nothing pushed: the pull request is local' : 'Pushed to origin',
    createPr: `${isSkipped ? 'Updated' : 'Created'} PR #${prNumber ?? ''}`,
  }[step]
}
