/*
 * Supplies the contents of several tour steps and the actions behind them. The intro starts the
 * demo epic and then advances, and the human review step turns a click on the dashboard into the
 * launch of a review. Both actions wait for slow work, during which the user may move on, so they
 * read the current step again before changing it. The other steps only point at workers by name.
 */
import { Button } from '@mantine/core'
import { useBoardStore } from '@ui/project'
import { useTabs } from '@ui/session/tabs'
import { Pointer } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { startIssue } from '../actions/issues'
import { launchHumanReview } from '../actions/launch-command'
import preview from './shopcart-preview.png'
import styles from './tour.module.css'
import { readProgress, STEP } from './tour-progress'
import { useTourStore } from './tour-store'

/**
 * Has to match the test id on the dashboard's group, since the click handler below finds the group
 * through it.
 */
export const HUMAN_REVIEW_GROUP = '[data-testid="dashboard-role-group-human-review"]'

export function TourIntroStepContent() {
  const [isStarting, setStarting] = useState(false)
  // Blocks the button only during the first load. A reload with items on the board leaves it
  // usable.
  const isBoardLoading = useBoardStore(({ loading, items }) => loading && items.length === 0)

  async function start() {
    setStarting(true)
    await startDemoEpic()
    const { currentStep, advanceStep } = useTourStore.getState()
    // The tour may have been ended or moved while the epic was starting; advancing regardless
    // would skip a step.
    if (currentStep === STEP.intro) advanceStep()
  }

  return (
    <div className={styles.intro}>
      <img src={preview} alt="Shopping cart demo app" />
      <div className={styles.prose}>
        <h2>Put your agents to work</h2>
        <p>This demo app is a shopping cart, and three GitHub issues are assigned to you:</p>
        <ol>
          <li>Enable the quantity control</li>
          <li>Add a remove-from-cart button</li>
          <li>Let users choose their shipping</li>
        </ol>
        <p>
          These are good jobs for agents, so we grouped them under one epic (a parent issue) with the dispatch label{' '}
          <code>ivra</code>.
        </p>
        <p className={styles.remark}>Jira and Linear work as well.</p>
        <Button loading={isStarting || isBoardLoading} onClick={() => void start()}>
          Get Started
        </Button>
      </div>
    </div>
  )
}

/** Only the epic carries the dispatch label at first. Starting it passes the label on to its sub-issues. */
async function startDemoEpic(): Promise<void> {
  const { items, trackerParams } = useBoardStore.getState()
  if (!trackerParams) return
  // A sub-issue without the label shows that the epic has not been started. If issue 2 has parent
  // 1 and lacks the label, issue 1 is started; if all sub-issues carry it, nothing is started
  // twice and the tour just goes on.
  const waiting = items.find(({ parent_number, labels }) => parent_number && !labels.includes(trackerParams.label))
  if (waiting?.parent_number) await startIssue(waiting.parent_number, waiting.parent_title ?? 'Epic', 'worker')
}

export function TourAgentsOffStepContent() {
  // The defaults fill in while fewer than two workers have a tab.
  const [first = 'an agent', second = 'another'] = useWorkerNames()
  return (
    <>
      <h2 className={styles.centered}>And they're off!</h2>
      <ClickHint>
        Click <strong>{first}</strong> or <strong>{second}</strong> to see what they're up to.
      </ClickHint>
    </>
  )
}

export function TourSidebarStepContent() {
  const [first = 'an agent'] = useWorkerNames()
  return (
    <>
      <p>The sidebar shows which agents are active and what they are doing.</p>
      <ClickHint>
        Click <strong>{first}</strong> to see its progress.
      </ClickHint>
    </>
  )
}

export function TourHumanReviewStepContent() {
  // Outside the tour only a card's own button starts the review.
  useEffect(() => {
    // Listening in the capture phase lets this run before the card's own handlers, and stopping
    // the event keeps them from reacting as well. Clicks outside the group pass through untouched.
    function onClick(event: MouseEvent) {
      if (!(event.target instanceof Element) || !event.target.closest(HUMAN_REVIEW_GROUP)) return
      event.stopPropagation()
      void startHumanReview()
    }
    document.addEventListener('click', onClick, true)
    // The capture flag has to be repeated, or the listener would not be removed.
    return () => document.removeEventListener('click', onClick, true)
  }, [])
  return (
    <>
      <p>Your agents have finished. Now it is your turn to check their progress.</p>
      <ClickHint>Click this group to start your review.</ClickHint>
    </>
  )
}

async function startHumanReview(): Promise<void> {
  const [issue] = readProgress().reviews
  if (!issue) return
  // Advances before the launch, so that the starting step is on screen while it runs. A launch
  // that succeeds moves the tour on through its progress.
  useTourStore.getState().advanceStep()
  await launchHumanReview(Number(issue.id), issue.title)
  const { currentStep, goBack } = useTourStore.getState()
  // The launch has failed, and the user has been told why.
  if (currentStep === STEP.reviewStarting) goBack()
}

function ClickHint({ children }: { children: ReactNode }) {
  return (
    <p className={styles.hint}>
      <Pointer size={16} aria-hidden />
      <span>{children}</span>
    </p>
  )
}

/**
 * Mapping yields a new array each time; the shallow comparison avoids a render while the names
 * stay the same.
 */
const useWorkerNames = () =>
  useTabs(useShallow(({ tabs }) => tabs.filter(({ role }) => role === 'worker').map(({ name }) => name)))
