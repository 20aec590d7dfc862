/*
 * Defines the tour as an ordered list of data: what each step points at, what it says and which
 * buttons it leaves out. Order is significant, because the progress code compares and jumps to
 * positions by number, so inserting or moving an entry means renumbering `STEP` as well. Where
 * "Next" is hidden, the tour goes on through the agents' progress or an action elsewhere. The wait
 * predicates read the live progress at each call instead of keeping a copy.
 */
import { TourDevServerStepContent } from './dev-server-step'
import { addProjectAndEndTour, endTour } from './skip-tour'
import {
  HUMAN_REVIEW_GROUP,
  TourAgentsOffStepContent,
  TourHumanReviewStepContent,
  TourIntroStepContent,
  TourSidebarStepContent,
} from './step-contents'
import styles from './tour.module.css'
import { readProgress } from './tour-progress'
import type { TourStep } from './tour-store'

/**
 * `mark('agent-content-area')` gives `[data-testid="agent-content-area"]`. The id is inserted
 * unescaped, so it must contain no quotes.
 */
const mark = (testId: string) => `[data-testid="${testId}"]`

/** `STEP` names the positions in this list. */
export const TOUR_STEPS: TourStep[] = [
  {
    kind: 'highlight',
    targetSelector: mark('dashboard-stepper-component'),
    content: <TourIntroStepContent />,
    tooltipPosition: 'bottom',
    tooltipClassName: styles.wide,
    hideNext: true,
  },
  {
    kind: 'highlight',
    targetSelector: mark('dashboard-cards-worker'),
    content: <TourAgentsOffStepContent />,
    tooltipPosition: 'bottom',
    hideBack: true,
    hideNext: true,
  },
  {
    kind: 'highlight',
    targetSelector: mark('tabbar-role-group-worker'),
    content: <TourSidebarStepContent />,
    tooltipPosition: 'bottom',
    tooltipWidth: 255,
    hideBack: true,
  },
  {
    kind: 'wait',
    // If this is already true when the tour moves forward, `advanceStep` passes over the step. One
    // busy worker keeps it false: with two workers, one completed and one still on an issue, the
    // tour stays here even if a review is already waiting.
    predicate: () => readProgress().workersDone,
    waitingMessage: 'Waiting for workers to finish...',
    fullScreenRole: 'worker',
  },
  {
    kind: 'wait',
    // One issue is enough to end this wait, even while reviewers are still busy with others.
    // `decideJump` uses the same condition to go on to step 5, so the two should change together.
    predicate: () => readProgress().reviews.length > 0,
    waitingMessage: 'Waiting for reviewers to finish...',
    fullScreenRole: 'reviewer',
  },
  {
    kind: 'highlight',
    targetSelector: HUMAN_REVIEW_GROUP,
    content: <TourHumanReviewStepContent />,
    tooltipPosition: 'top',
    scrollIntoView: true,
    hideBack: true,
    hideNext: true,
  },
  {
    kind: 'wait',
    // The tab must belong to an admin agent that was dispatched to one of the issues awaiting
    // review. Once it exists, `decideJump` goes to step 7, or directly to step 8 if the tab
    // already counts as being on its branch. Having no full-screen role, this step is also one
    // that `goBack` does not stop at.
    predicate: () => readProgress().reviewTab !== undefined,
    waitingMessage:
      "Your review agent is starting. It checks out the pull request's branch, reads the changes and prepares a summary for you.",
  },
  {
    kind: 'highlight',
    targetSelector: mark('agent-content-area'),
    content: (
      <p>
        Your review agent is checking out the branch and reading the changes. Once it is on the branch, we can start the
        app.
      </p>
    ),
    tooltipPosition: 'left',
    tooltipWidth: 260,
    hideBack: true,
    hideNext: true,
  },
  {
    kind: 'highlight',
    targetSelector: mark('run-config-launcher'),
    content: <TourDevServerStepContent />,
    tooltipPosition: 'bottom',
    hideBack: true,
    hideNext: true,
    blockInteraction: true,
  },
  {
    kind: 'highlight',
    targetSelector: mark('agent-content-area'),
    content: (
      <>
        <p>Hot reload is built in. Ask the agent for a change, and see it in your browser at once.</p>
        <p>
          When you are satisfied, tell the agent: <em>“Merge the pull request and move the issue to Done.”</em>
        </p>
        <p>
          If something needs more work, say: <em>“Create a sub-issue for a discount code field.”</em> A worker agent
          will take it.
        </p>
      </>
    ),
    tooltipPosition: 'left',
    tooltipWidth: 240,
  },
  {
    kind: 'modal',
    title: "You're all set!",
    bodyContent: (
      <>
        <p>You have seen Ivra coordinate agents through an epic: from picking up issues to review and your sign-off.</p>
        <p>Keep exploring the demo, or open a project of your own.</p>
        <p>
          In a repository of your own, New Task creates the first issue. “Configure” there connects GitHub, Jira or
          Linear.
        </p>
      </>
    ),
    actions: [
      { label: 'Keep Exploring', variant: 'subtle', action: endTour },
      { label: 'Add a Project', variant: 'filled', action: addProjectAndEndTour },
    ],
  },
]
