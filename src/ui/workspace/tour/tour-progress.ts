import { parseStatusUpdate } from '@shared/tab-status'
import { type AgentTab, computeQueueState, findTakers, type QueueItem, useBoardStore } from '@ui/project'
import { activateTab, useTabs } from '@ui/session/tabs'
import { useSyncExternalStore } from 'react'
import { useTourStore } from './tour-store'

/** Positions in `TOUR_STEPS`. */
export const STEP = {
  intro: 0,
  agentsOff: 1,
  sidebar: 2,
  workersWait: 3,
  reviewersWait: 4,
  humanReview: 5,
  reviewStarting: 6,
  checkout: 7,
  devServer: 8,
  feedback: 9,
}

/** The progress of the demo project's agents. */
interface Progress {
  workersDone: boolean
  isReviewerBusy: boolean
  /** The issues that wait for the user's review. */
  reviews: QueueItem[]
  /** The tab in which the user reviews one of them. */
  reviewTab?: AgentTab
}

export function readProgress(): Progress {
  const { tabs, launching } = useTabs.getState()
  const queues = computeQueueState(useBoardStore.getState(), findTakers(tabs, launching))
  const { worker: toDo = [], 'human-review': reviews = [] } = queues
  const workers = tabs.filter(({ role }) => role === 'worker')
  const isReviewerBusy = tabs.some((tab) => tab.role === 'reviewer' && isBusy(tab))
  const haveAllCompleted = workers.length > 0 && workers.every(({ isCompleted }) => isCompleted)
  // A worker that was never needed is idle without having completed, and one that has completed may get another issue.
  const hasWorkMovedOn = reviews.length > 0 || (toDo.length === 0 && (haveAllCompleted || isReviewerBusy))
  const workersDone = hasWorkMovedOn && !workers.some(isBusy)
  const reviewTab = tabs.find(
    (tab) => tab.role === 'admin' && reviews.some(({ id }) => id === tab.dispatchedIssueNumber),
  )
  return { workersDone, isReviewerBusy, reviews, reviewTab }
}

export function useProgress<T extends string | boolean | undefined>(select: (progress: Progress) => T): T {
  return useSyncExternalStore(onProgress, () => select(readProgress()))
}

/** Moves the tour along with the agents, and shows the view that each step points into. */
export function followTourProgress(): () => void {
  const stops = [
    onProgress(tourAutoAdvance),
    useTabs.subscribe(({ tabs, activeTabId }, before) => {
      const hasOpenedAgent = activeTabId !== before.activeTabId && tabs.some(({ id }) => id === activeTabId)
      // That step has no "Next", and the opened tab hides its target.
      if (hasOpenedAgent && useTourStore.getState().currentStep === STEP.agentsOff)
        useTourStore.getState().advanceStep()
    }),
    useTourStore.subscribe(({ currentStep }, before) => {
      if (currentStep !== before.currentStep) showViewOfStep()
    }),
  ]
  showViewOfStep()
  return () => {
    for (const stop of stops) stop()
  }
}

export function showDashboard(): void {
  document.querySelector<HTMLElement>('.tab-bar-item-primary')?.click()
}

function showViewOfStep(): void {
  const step = useTourStore.getState().currentStep
  if (step === null) return
  const { reviewTab } = readProgress()
  if (step === STEP.intro || step === STEP.humanReview) showDashboard()
  else if (reviewTab && step >= STEP.checkout && step <= STEP.feedback) activateTab(reviewTab.id)
}

function tourAutoAdvance(): void {
  const step = useTourStore.getState().currentStep
  const next = step === null ? undefined : decideJump(step, readProgress())
  if (next !== undefined && next !== step) useTourStore.setState({ currentStep: next })
}

function decideJump(step: number, { workersDone, isReviewerBusy, reviews, reviewTab }: Progress): number | undefined {
  if (step < STEP.workersWait && isReviewerBusy) return STEP.reviewersWait
  if (step === STEP.workersWait && !workersDone) return undefined
  if (step < STEP.humanReview) return reviews.length > 0 ? STEP.humanReview : undefined
  if (step <= STEP.checkout && reviewTab) return isOnBranch(reviewTab) ? STEP.devServer : STEP.checkout
  return undefined
}

/** Ivra checks the branch out before the agent starts, and few agents ever name it in a status update. */
function isOnBranch({ lastStatusUpdate, session, pullRequest }: AgentTab): boolean {
  return Boolean(parseStatusUpdate(lastStatusUpdate)?.branch || (session && pullRequest))
}

function onProgress(listener: () => void): () => void {
  const stops = [useTabs.subscribe(listener), useBoardStore.subscribe(listener)]
  return () => {
    for (const stop of stops) stop()
  }
}

const isBusy = ({ isCompleted, dispatchedIssueNumber }: AgentTab) => !isCompleted && Boolean(dispatchedIssueNumber)
