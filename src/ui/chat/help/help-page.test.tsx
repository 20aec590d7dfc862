// @vitest-environment happy-dom
import type { AgentMessage, SdkSpawnRequest } from '@shared/agent-sessions'
import { act, fireEvent, screen } from '@testing-library/react'
import { MemoryRouter } from 'react-router'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { sentTo, settle } from '../../../../test/builders/session'
import { HelpPage } from './help-page'

const QUESTION = 'How do I set up a new project?'

async function askSuggestion(spawn = () => {}) {
  mainProcess.sent.length = 0
  mainProcess.answer('sdk.spawn', spawn)
  renderPage(
    <MemoryRouter>
      <HelpPage />
    </MemoryRouter>,
  )
  fireEvent.click(screen.getByRole('button', { name: QUESTION }))
  await act(settle)
  const request = sentTo('sdk.spawn')[0]?.[0] as SdkSpawnRequest
  expect(request).toEqual({ tabId: expect.stringMatching(/^sdk-chat-/), helpMode: true, initialMessage: QUESTION })
  return request.tabId
}

const endTurn = (tabId: string, subtype: string) =>
  act(() => mainProcess.push('sdk.onMessage', { tabId, message: { type: 'result', subtype } as AgentMessage }))

it('continues after the turn limit, and ends when the budget is spent', async () => {
  const tabId = await askSuggestion()
  endTurn('sdk-chat-other', 'error_max_budget_usd')
  endTurn(tabId, 'error_max_turns')
  fireEvent.click(screen.getByRole('button', { name: 'Continue' }))
  await act(settle)
  expect(sentTo('sdk.send')).toMatchObject([[tabId, 'Continue', undefined, true]])

  endTurn(tabId, 'error_max_budget_usd')
  screen.getByText('Budget exceeded.')
  expect(screen.queryByRole('textbox')).toBeNull()
})

it('says why the assistant could not start', async () => {
  await askSuggestion(() => {
    throw new Error('claude was not found')
  })
  screen.getByText('The help assistant could not start: claude was not found')
  screen.getByText(/This conversation has ended/)
})
