import { createStore } from '@ui/shell'
import type { ReactNode } from 'react'

export type Side = 'top' | 'bottom' | 'left' | 'right'

export type TourRole = 'worker' | 'reviewer'

export interface Highlight {
  targetSelector: string
  /** More elements to uncover beside the target. */
  extraSelectors?: string[]
  content: ReactNode
  /** The tooltip takes another side when this one has no room. */
  tooltipPosition: Side
  tooltipClassName?: string
  tooltipWidth?: number
  hideNext?: boolean
  hideBack?: boolean
  scrollIntoView?: boolean
  /** Keeps the target covered, so that it cannot be clicked. */
  blockInteraction?: boolean
  /** The closing button of a last step. */
  dismissLabel?: string
}

export interface WaitStep {
  kind: 'wait'
  /** True when the wait is over. */
  predicate(): boolean
  waitingMessage: string
  /** Shows the agents of this role on the full screen, in place of the small waiting view. */
  fullScreenRole?: TourRole
}

export interface ModalStep {
  kind: 'modal'
  title: string
  bodyContent: ReactNode
  actions: { label: string; variant: 'subtle' | 'filled'; action(): void }[]
}

export type TourStep =
  | ({ kind: 'highlight' } & Highlight)
  /** Skipped while its predicate is false. */
  | ({ kind: 'conditional'; predicate(): boolean } & Highlight)
  | WaitStep
  | ModalStep

interface TourState {
  /** Null while no tour runs. */
  currentStep: number | null
  /** Empty until the first tour: the steps are loaded with the rest of its code. */
  steps: TourStep[]
  skipConfirming: boolean
  reset(steps: TourStep[]): void
  advanceStep(): void
  goBack(): void
  dismiss(): void
  setSkipConfirming(skipConfirming: boolean): void
}

export const useTourStore = createStore<TourState>((set, get) => ({
  currentStep: null,
  steps: [],
  skipConfirming: false,

  reset(steps) {
    set({ steps, currentStep: 0, skipConfirming: false })
    if (steps[0]?.kind === 'conditional' && !steps[0].predicate()) get().advanceStep()
  },

  advanceStep() {
    const { currentStep, steps } = get()
    if (currentStep === null) return
    const next = steps.findIndex((step, index) => index > currentStep && isShownForwards(step))
    set({ currentStep: next === -1 ? steps.length - 1 : next })
  },

  goBack() {
    const { currentStep, steps } = get()
    if (currentStep === null) return
    const previous = steps.findLastIndex((step, index) => index < currentStep && isShownBackwards(step))
    set({ currentStep: Math.max(previous, 0) })
  },

  dismiss: () => set({ currentStep: null, skipConfirming: false }),
  setSkipConfirming: (skipConfirming) => set({ skipConfirming }),
}))

function isShownForwards(step: TourStep): boolean {
  if (step.kind === 'conditional') return step.predicate()
  return step.kind !== 'wait' || !step.predicate()
}

function isShownBackwards(step: TourStep): boolean {
  return step.kind === 'wait' ? step.fullScreenRole !== undefined : step.kind !== 'conditional'
}

export const useIsTourRunning = () => useTourStore(({ currentStep }) => currentStep !== null)
