// @vitest-environment happy-dom
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { act, fireEvent, screen } from '@testing-library/react'
import { type AgentTab, useBoardStore, useSettingsStore } from '@ui/project'
import { type QuestionRequest, usePermissionPromptStore, useStructuredChoiceStore } from '@ui/session/conversation'
import { useTabs } from '@ui/session/tabs'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { createAgentTab, createBoardItem, createWorkflow } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { sentTo } from '../../../../test/builders/session'
import { followProductTour } from './product-tour'
import { ProductTourOverlay } from './tour-overlay'
import { followTourProgress } from './tour-progress'
import { TOUR_STEPS } from './tour-steps'
import { useTourStore } from './tour-store'

/**
 * The role serves as both leading arguments, which is why the tests below can address a tab by an
 * id such as 'worker'.
 */
const tab = (role: string, fields: Partial<AgentTab> = {}) => createAgentTab(role, role, fields)
/**
 * A tab with an issue dispatched to it. Without that number, as in the 'never needed' row below,
 * an uncompleted worker does not hold the tour back.
 */
const busy = (role: string, fields?: Partial<AgentTab>) => tab(role, { dispatchedIssueNumber: '1', ...fields })
const finished = tab('worker', { isCompleted: true })
const checkedOut = { session: { sdk: true }, pullRequest: { number: 2, url: '' } }
const step = () => useTourStore.getState().currentStep

/**
 * Writes the stores directly, so the tour can begin at any step without playing through the
 * earlier ones. One item in review stands for a finished agent review.
 */
function arrange(currentStep: number, tabs: AgentTab[], hasReview = false): void {
  useBoardStore.setState({ items: hasReview ? [createBoardItem(1, 'In Review')] : [] })
  useTabs.setState({ tabs })
  useTourStore.setState({ steps: TOUR_STEPS, currentStep })
}

// The stores are module-wide and outlive a test, so a step left over from the previous one has to
// be cleared first.
beforeEach(() => {
  useTourStore.getState().dismiss()
  useBoardStore.getState().setWorkflow(createWorkflow(), 'shop')
})

// Steps whose condition is already met are passed over. From step 2 a busy worker leads to 3, a
// finished one to 4, and a finished one with an issue in review to 5. Both ends hold: 10 stays 10
// and 0 stays 0. Going back from 7 lands on 5, because step 6 only bridges the launch of the
// review.
it.each([
  { move: 'advanceStep', from: 2, tabs: [tab('worker')], to: 3 },
  { move: 'advanceStep', from: 2, tabs: [finished], to: 4 },
  { move: 'advanceStep', from: 2, tabs: [finished], hasReview: true, to: 5 },
  { move: 'advanceStep', from: 10, tabs: [], to: 10 },
  { move: 'goBack', from: 0, tabs: [], to: 0 },
  { move: 'goBack', from: 5, tabs: [], to: 4 },
  { move: 'goBack', from: 7, tabs: [], to: 5 },
] as const)('$move goes from step $from to $to', ({ move, from, tabs, to, ...rest }) => {
  // The check is for the key, not its value: a row with hasReview set to false would still count
  // as having a review.
  arrange(from, [...tabs], 'hasReview' in rest)
  useTourStore.getState()[move]()
  expect(step()).toBe(to)
})

// Rows with equal from and to prove that the tour stays put: at 3 because a worker is busy despite
// the review, at 9 because the checkout that leads from 7 to 8 must not pull a later step back.
it.each([
  { when: 'a reviewer starts', from: 1, tabs: [busy('worker'), busy('reviewer')], to: 4 },
  { when: 'a worker is still busy', from: 3, tabs: [busy('worker')], hasReview: true, to: 3 },
  { when: 'a worker was never needed', from: 3, tabs: [finished, tab('worker')], hasReview: true, to: 5 },
  { when: 'the review tab opens', from: 6, tabs: [busy('admin')], hasReview: true, to: 7 },
  { when: 'its branch is checked out', from: 7, tabs: [busy('admin', checkedOut)], hasReview: true, to: 8 },
  { when: 'the user has moved on', from: 9, tabs: [busy('admin', checkedOut)], hasReview: true, to: 9 },
])('goes from step $from to $to when $when', ({ from, tabs, hasReview, to }) => {
  // The tabs are left empty until the follower is subscribed, so that the store update two lines
  // on is what moves the step.
  arrange(from, [], hasReview)
  onTestFinished(followTourProgress())
  useTabs.setState({ tabs })
  expect(step()).toBe(to)
})

it('starts once for a demo project, and obeys the menu', async () => {
  onTestFinished(followProductTour())
  // The tour's steps are imported dynamically when it starts. Without waiting for that import, the
  // step would be read while it is still null.
  const loadWorkflow = async (demo: boolean) => {
    useBoardStore.getState().setWorkflow({ ...createWorkflow(), demo }, 'shop')
    await vi.dynamicImportSettled()
    return step()
  }
  const ended: unknown[] = []
  // Records what is saved about the tour's end and echoes it as the updated repository.
  mainProcess.answerCall(RepositoryWindowService.method.updateRepository, ({ tourEnded }) => {
    ended.push(tourEnded)
    return { repository: { id: 'shop', tourEnded } }
  })
  // No repository is loaded yet, so no saved end of the tour can stop the first start.
  useSettingsStore.setState({ repoId: 'shop', repo: null })
  // Both fields are needed: the start is refused while the tabs are still resuming, and an
  // undefined project id would equal the initial "already toured" value.
  useTabs.setState({ projectId: 'shop', resumePhaseComplete: true })
  expect(await loadWorkflow(false)).toBe(null)
  expect(await loadWorkflow(true)).toBe(0)
  mainProcess.push('onDismissTour')
  // Loading the same project again does not restart the tour, since the follower remembers the
  // project id. The menu below is not bound by that.
  expect(await loadWorkflow(true)).toBe(null)
  mainProcess.push('onStartProductTour')
  await expect.poll(step).toBe(0)

  // The project's next window.
  useTourStore.getState().dismiss()
  // One save, from the menu's dismissal. The plain dismiss above closes the tour without recording
  // anything.
  expect(ended).toEqual([true])
  // A new follower remembers no project, so only the saved end of the tour can keep it from
  // starting here.
  onTestFinished(followProductTour())
  expect(await loadWorkflow(true)).toBe(null)
})

// The step is checked without waiting, so the tour has to close before the saving of its end is
// settled.
it('ends at once when the user skips it', () => {
  arrange(3, [busy('worker')])
  renderPage(<ProductTourOverlay />)
  fireEvent.click(screen.getByText('Skip tour'))
  fireEvent.click(screen.getByText('End tour'))
  expect(step()).toBe(null)
})

// The question comes from a worker while the reviewers' screen is up, so the overlay has to give
// way to an agent that the current step is not about.
it('uncovers the window while an agent waits for an answer', () => {
  arrange(4, [busy('worker'), busy('reviewer')])
  renderPage(<ProductTourOverlay />)
  screen.getByText('Your reviewers are checking the code.')
  const request = { tabId: 'worker', id: 'q', questions: [{ question: 'Which tax?', options: [{ label: 'None' }] }] }
  // The cast allows a request with just the fields that matter here. Wrapping the update in act
  // renders the overlay's reaction before the next line looks at it.
  act(() => useStructuredChoiceStore.getState().setChoice('Ada', request as QuestionRequest))
  expect(screen.queryByText('Your reviewers are checking the code.')).toBeNull()
  expect(useTabs.getState().activeTabId).toBe('worker')

  act(() => useStructuredChoiceStore.getState().submitAnswers('worker', { 'Which tax?': 'None' }))
  screen.getByText('Your reviewers are checking the code.')
})

// The first click on Deny sends nothing and only opens the question. The confirmation then does
// both: it answers the tool call and closes the tour.
it('asks before a denial ends the tour', () => {
  arrange(3, [busy('worker')])
  renderPage(<ProductTourOverlay />)
  const approval = { tabId: 'worker', toolName: 'Bash', toolUseID: 'call', input: { command: 'rm x' } }
  act(() => usePermissionPromptStore.getState().setPrompt('Ada', approval))
  fireEvent.click(screen.getByText('Deny'))
  expect(sentTo('sdk.approve')).toEqual([])
  fireEvent.click(screen.getByText('Yes, end tour'))
  expect(sentTo('sdk.approve')).toMatchObject([['worker', 'call', { behavior: 'deny' }]])
  expect(step()).toBe(null)
})

// The Start button stands in for the covered window. It comes first in the document, so an
// unguarded focus order would reach it.
it('keeps the Tab key from the window that it covers', () => {
  arrange(3, [busy('worker')])
  renderPage(
    <>
      <button type="button">Start</button>
      <ProductTourOverlay />
    </>,
  )
  // Four presses, each sent to whatever has the focus by then, collect the texts of the elements
  // that the focus lands on.
  const names = Array.from({ length: 4 }, () => {
    // Unless it is prevented, the browser moves the focus itself.
    expect(fireEvent.keyDown(document.activeElement ?? document.body, { key: 'Tab' })).toBe(false)
    return document.activeElement?.textContent
  })
  expect(names).toContain('Skip tour')
  expect(names).not.toContain('Start')
})
