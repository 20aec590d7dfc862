/*
 * Draws the product tour over the workspace. The current step is looked up in the tour store, and
 * its kind decides between a tooltip beside a target, a waiting backdrop and a modal. During a
 * wait, an agent's question takes precedence and swaps the backdrop for a small card. Agent
 * progress and button clicks both change the store's step, and this component renders again from
 * there.
 */
import { Button, Modal } from '@mantine/core'
import { useWindowEvent } from '@mantine/hooks'
import { useStructuredChoiceStore } from '@ui/session/conversation'
import { activateTab, useTabs } from '@ui/session/tabs'
import { AgentStateDot } from '@ui/shell'
import { useEffect, useRef } from 'react'
import { TourRoleWaitScreen } from './role-wait-screen'
import { TourSkipButton } from './skip-tour'
import styles from './tour.module.css'
import { TourCard } from './tour-card'
import { followTourProgress } from './tour-progress'
import { TourFloatingPrompts, TourInlinePrompts } from './tour-prompts'
import { type ModalStep, useTourStore, type WaitStep } from './tour-store'
import { TourTooltip } from './tour-tooltip'

export function ProductTourOverlay() {
  const { currentStep, steps } = useTourStore()
  // `followTourProgress` returns its own unsubscriber, so it can be the effect itself. It stands
  // above the early return and keeps listening while no tour runs.
  useEffect(followTourProgress, [])
  const asking = useAskingTab()
  const step = currentStep === null ? undefined : steps[currentStep]
  if (!step) return null
  // Only wait steps give way, as a highlight leaves its target uncovered anyway. This card carries
  // its own inline prompts, because the return skips everything below.
  if (step.kind === 'wait' && asking) return <TourQuestion key={asking} tabId={asking} />
  // The key remounts a step's view when the position changes. Without it, going from step 3 to
  // step 4, both waits, would reuse the same elements, and two highlights in a row would share
  // measured rectangles and sizes.
  return (
    <>
      {(step.kind === 'highlight' || step.kind === 'conditional') && <TourTooltip key={currentStep} step={step} />}
      {step.kind === 'wait' && <TourWaitOverlay key={currentStep} step={step} />}
      {step.kind === 'modal' && <TourModalStep step={step} />}
      <TourFloatingPrompts />
    </>
  )
}

/** The first tab whose agent waits for answers. */
const useAskingTab = () =>
  useStructuredChoiceStore(({ choices }) => [...choices.values()].find(({ request }) => request)?.tabId)

/** Only the user can answer, so the window is uncovered until then. */
function TourQuestion({ tabId }: { tabId: string }) {
  // Undefined once the tab is gone; the text then says "An agent".
  const name = useTabs(({ tabs }) => tabs.find(({ id }) => id === tabId)?.name)
  useEffect(() => activateTab(tabId), [tabId])
  return (
    <section className={`${styles.prompts} ${styles.floating}`} aria-label="Product tour">
      <p className={styles.waiting}>
        <AgentStateDot state="attention" />
        <span>
          <strong>{name ?? 'An agent'}</strong> has a question. Answer it in the chat, and the tour goes on.
        </span>
      </p>
      <TourInlinePrompts />
    </section>
  )
}

/**
 * With a role, the wait fills the screen and its message is only an accessible description.
 * Without one, as at step 6, the message is visible text beside the prompts and the skip button.
 */
function TourWaitOverlay({ step: { fullScreenRole, waitingMessage } }: { step: WaitStep }) {
  const overlay = useRef<HTMLDivElement>(null)
  // A covered chat takes the focus when the window follows an issue to its next agent.
  useWindowEvent('focusin', ({ target, relatedTarget }) => {
    // Focus that lands outside `main` is left alone.
    if (!(target as Element).closest('main')) return
    // Nothing had the focus when it was on a button that has just gone.
    const before = relatedTarget ?? overlay.current?.querySelector('[role=dialog]')
    // Focus goes back only if it came from inside this overlay, so a move between two elements of
    // the chat is not disturbed.
    if (before instanceof HTMLElement && overlay.current?.contains(before)) before.focus()
  })
  return (
    <div ref={overlay} className={`${styles.backdrop} ${styles.wait}`}>
      {fullScreenRole ? (
        <TourCard className={styles.roleWait} aria-description={waitingMessage}>
          <TourRoleWaitScreen role={fullScreenRole} />
        </TourCard>
      ) : (
        <TourCard>
          <p className={styles.waiting}>
            <AgentStateDot state="reviewing" />
            {waitingMessage}
          </p>
          <TourInlinePrompts />
          <footer className={styles.footer}>
            <TourSkipButton />
          </footer>
        </TourCard>
      )}
    </div>
  )
}

/**
 * The empty `onClose` and the absent close button mean that Escape or a click outside does
 * nothing, so the step's actions are the way out. Their labels serve as keys and must differ.
 */
function TourModalStep({ step: { title, bodyContent, actions } }: { step: ModalStep }) {
  return (
    <Modal opened onClose={() => {}} withCloseButton={false} size={420} title={title}>
      <div className={styles.prose}>
        {bodyContent}
        <div className={styles.buttons}>
          {actions.map(({ label, variant, action }) => (
            <Button key={label} variant={variant} onClick={action}>
              {label}
            </Button>
          ))}
        </div>
      </div>
    </Modal>
  )
}
