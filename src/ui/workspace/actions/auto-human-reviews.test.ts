// @vitest-environment happy-dom
import { useBoardStore } from '@ui/project'
import { dismissCompletedTab } from '@ui/session/launch'
import { useTabs } from '@ui/session/tabs'
import { expect, it, onTestFinished } from 'vitest'
import { createBoardItem } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { holdAnswer, openSession, settle } from '../../../../test/builders/session'
import { followAutoHumanReviews } from './auto-human-reviews'

const reviews = () => useTabs.getState().tabs.map(({ name }) => name)
const waitForReview = (...numbers: number[]) =>
  useBoardStore.setState({ items: numbers.map((number) => createBoardItem(number, 'In Review')) })

async function open(autoStartHumanReviews: boolean) {
  await openSession([], { settings: { autoStartHumanReviews } })
  onTestFinished(followAutoHumanReviews())
}

it('starts nothing while the setting is off', async () => {
  await open(false)
  waitForReview(1)
  await settle()
  expect(mainProcess.sent.map(([member]) => member)).not.toContain('checkMcpBridge')
})

it('starts reviews one after another in the background, and skips an issue that left meanwhile', async () => {
  await open(true)
  const bridgeAnswers = holdAnswer('checkMcpBridge')
  waitForReview(3, 2, 1)
  await settle()
  expect(mainProcess.sent.filter(([member]) => member === 'checkMcpBridge')).toHaveLength(1)

  waitForReview(3, 1)
  await bridgeAnswers({ ready: true, socketPath: '/bridge' })
  await expect.poll(reviews).toEqual(['Issue 1', 'Issue 3'])
  expect(useTabs.getState().activeTabId).toBe('')
})

it('opens a closed review again only when its issue comes back', async () => {
  await open(true)
  waitForReview(1)
  await expect.poll(reviews).toEqual(['Issue 1'])
  await expect.poll(() => useTabs.getState().launching.size).toBe(0)
  dismissCompletedTab('new-1')
  await settle()
  expect(reviews()).toEqual([])

  waitForReview()
  waitForReview(1)
  await expect.poll(reviews).toEqual(['Issue 1'])
})
