/*
 * Covers the wait for the agents of one role, workers or reviewers. Tabs, permission prompts and
 * tour progress come from their stores; each tab of the role gets an issue row, which its first
 * open prompt replaces. Progress decides when the texts switch to their finished form and Next is
 * enabled. Allowing a prompt keeps the tour going, while denying one asks for confirmation and
 * then ends it.
 */
import { Button } from '@mantine/core'
import { formatTimestamp } from '@shared/format-timestamp'
import { parseStatusUpdate } from '@shared/tab-status'
import { type AgentTab, fetchBoardItems, useBoardStore } from '@ui/project'
import { type PermissionPrompt, usePermissionPromptStore } from '@ui/session/conversation'
import { useTabs } from '@ui/session/tabs'
import { AgentStateDot, openInBrowser } from '@ui/shell'
import { CircleCheck, Clock, ExternalLink } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { endTour, TourSkipButton } from './skip-tour'
import styles from './tour.module.css'
import { showDashboard, useProgress } from './tour-progress'
import { PromptButtons, PromptCard } from './tour-prompts'
import { type TourRole, useTourStore } from './tour-store'

/**
 * The waiting note gives way to the done subtitle once the role is done. whatToSee completes the
 * sentence "Click … below to see …", so it has to start in lower case and carry no full stop.
 */
const TOUR_ROLE_TEXTS = {
  worker: {
    workingTitle: 'Your agents are working.',
    doneTitle: 'All done!',
    doneSubtitle: "All three issues are complete. Now let's see what the reviewers are doing.",
    waitingNote:
      'This usually takes 3–5 minutes. In a new project, agents may ask for permission to use tools. After a few tasks they know your preferences and work on their own.',
    whatToSee: 'the specification that Ivra wrote for the issue, with acceptance criteria and implementation notes',
  },
  reviewer: {
    workingTitle: 'Your reviewers are checking the code.',
    doneTitle: 'Reviews are in!',
    doneSubtitle: "An issue has just reached review. Let's go to the dashboard.",
    waitingNote: 'You have a few minutes of free time while they work.',
    whatToSee: 'the implementation plan, key decisions and notes that agents write for your colleagues',
  },
}

export function TourRoleWaitScreen({ role }: { role: TourRole }) {
  const texts = TOUR_ROLE_TEXTS[role]
  // The filter builds a new array on each run. The shallow comparison keeps the old one while the
  // same tabs are in it; without it the selector's result would look changed every time.
  const tabs = useTabs(useShallow((state) => state.tabs.filter((tab) => tab.role === role)))
  const prompts = usePermissionPromptStore((state) => state.prompts)
  // Reviewers count as done with the first issue in review, even if others are still busy. Workers
  // have to be done as a group.
  const isDone = useProgress(({ workersDone, reviews }) => (role === 'worker' ? workersDone : reviews.length > 0))
  // Holds the prompt itself, compared by identity. If another prompt takes its place, that one
  // starts with its normal buttons and not with the confirmation.
  const [denying, setDenying] = useState<PermissionPrompt>()
  const { advanceStep, goBack } = useTourStore.getState()

  // The length check matters because every() is true for an empty list, which would report
  // reviewers as finished before one has started.
  const haveReviewersFinished = role === 'reviewer' && tabs.length > 0 && tabs.every((tab) => tab.isCompleted)
  useEffect(() => {
    // Next opens only when an issue in review is known, so the board is fetched once the last
    // reviewer completes instead of waiting for its next refresh.
    if (haveReviewersFinished) void fetchBoardItems('manual')
  }, [haveReviewersFinished])

  // Showing the dashboard may already move the tour through its progress. The step is therefore
  // compared before and after: if 4 has become 5, a further advance would skip a step.
  function next() {
    const step = useTourStore.getState().currentStep
    showDashboard()
    if (useTourStore.getState().currentStep === step) advanceStep()
  }

  // Workers and reviewers overlap, and the window is covered: an unanswered prompt of the other role would stall the tour.
  const others = [...prompts.keys()].filter((id) => !tabs.some((tab) => tab.id === id))
  // Takes the first prompt of a tab's queue; the next one appears when that is answered. Without a
  // prompt the result is undefined, which lets the list below fall back to the issue row.
  const promptOf = (tabId: string) => {
    const prompt = prompts.get(tabId)?.[0]
    return prompt && <WaitPrompt key={tabId} prompt={prompt} isDenying={prompt === denying} setDenying={setDenying} />
  }

  return (
    <>
      <header className={styles.waitHeader}>
        <span className={styles.largeDot}>
          <AgentStateDot state={isDone ? 'done' : role === 'worker' ? 'working' : 'reviewing'} />
        </span>
        <h1>{isDone ? texts.doneTitle : texts.workingTitle}</h1>
        <p>{isDone ? texts.doneSubtitle : texts.waitingNote}</p>
        {!isDone && (
          <p>
            Click <strong>{tabs[0]?.name ?? 'an agent'}</strong> below to see {texts.whatToSee}.
          </p>
        )}
      </header>
      <div className={styles.prompts}>
        {tabs.map((tab) => promptOf(tab.id) ?? <IssueRow key={tab.id} tab={tab} />)}
        {others.map(promptOf)}
      </div>
      <footer className={styles.footer}>
        <TourSkipButton />
        {role === 'reviewer' && (
          <Button variant="default" onClick={goBack}>
            Back
          </Button>
        )}
        <Button disabled={!isDone} onClick={next}>
          Next
        </Button>
      </footer>
    </>
  )
}

interface WaitPromptProps {
  prompt: PermissionPrompt
  isDenying: boolean
  /**
   * Called without a prompt, it withdraws the question and brings the normal buttons back.
   */
  setDenying(prompt?: PermissionPrompt): void
}

function WaitPrompt({ prompt, isDenying, setDenying }: WaitPromptProps) {
  // The denial has to be sent explicitly, because ending the tour only closes it and saves that it
  // has ended.
  function denyAndEndTour() {
    usePermissionPromptStore.getState().denyPrompt(prompt.tabId, prompt.toolUseID)
    endTour()
  }

  // Go back takes the focus, so a stray Enter does not end the tour.
  return (
    <PromptCard prompt={prompt}>
      {isDenying ? (
        <div className={styles.buttons}>
          <span>Denying will end the tour. Are you sure?</span>
          <Button color="red" size="compact-xs" onClick={denyAndEndTour}>
            Yes, end tour
          </Button>
          <Button variant="default" size="compact-xs" autoFocus onClick={() => setDenying(undefined)}>
            Go back
          </Button>
        </div>
      ) : (
        <PromptButtons prompt={prompt} onDeny={() => setDenying(prompt)} />
      )}
    </PromptCard>
  )
}

/**
 * A working tab shows its name and the issue, such as "Agent 1 — Fix cart"; a completed one shows
 * just "Fix cart". Without a title both fall back to the name.
 */
function IssueRow({ tab }: { tab: AgentTab }) {
  const { name, isCompleted, dispatchedIssueNumber: number, dispatchedIssueTitle: title } = tab
  // The issue number is stored as text. A tab without one has no address, which disables the row
  // and hides its link icon.
  const url = useBoardStore((board) => (number ? board.getIssueUrl(Number(number)) : null))
  return (
    <button
      type="button"
      className={styles.issue}
      disabled={!url}
      title={url ? 'Open issue in browser' : undefined}
      onClick={() => url && openInBrowser(url)}
    >
      {isCompleted ? (
        <CircleCheck size={16} className={styles.complete} aria-hidden />
      ) : (
        <Clock size={16} aria-hidden />
      )}
      <span>
        <strong>{isCompleted || !title ? title || name : `${name} — ${title}`}</strong>
        <small>{isCompleted ? 'Complete' : describeStatus(tab)}</small>
      </span>
      {url && <ExternalLink size={14} aria-hidden />}
    </button>
  )
}

/**
 * A status that is missing or cannot be parsed reads as "Starting...". The time is put in front
 * only when the update carries one.
 */
function describeStatus({ lastStatusUpdate }: AgentTab): string {
  const { message, updatedAt } = parseStatusUpdate(lastStatusUpdate) ?? {}
  if (!message) return 'Starting...'
  return updatedAt ? `${formatTimestamp(updatedAt, new Date())} · ${message}` : message
}
