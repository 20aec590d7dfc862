// @vitest-environment happy-dom
import { screen } from '@testing-library/react'
import type { ChatMessage } from '@ui/session/conversation'
import { expect, it } from 'vitest'
import { createAssistantMessage } from '../../../../test/builders/chat'
import { renderPage } from '../../../../test/builders/render-page'
import { ChatSegmentView } from './chat-segment-view'
import { buildChatSegments } from './chat-segments'

const setting = { tabId: 't', onImageClick() {} }
const drawn = (message: ChatMessage) =>
  buildChatSegments([message]).map((segment) => (
    <ChatSegmentView key={segment.key} segment={segment} showSender={false} setting={setting} />
  ))

it('keeps what is drawn when an answer is finished, so that a selection in it stays', () => {
  const text = 'First\n\nSecond\n\nSee [docs]'
  const { rerender } = renderPage(drawn(createAssistantMessage([text], { id: 'stream', isStreaming: true })))
  const paragraph = screen.getByText('Second')
  rerender(drawn(createAssistantMessage([`${text}.`], { id: 'finished', streamId: 'stream' })))
  expect(screen.getByText('Second')).toBe(paragraph)

  // A definition at the end also counts for the blocks before it.
  const whole = `${text}.\n\n[docs]: https://ivra.test`
  rerender(drawn(createAssistantMessage([whole], { id: 'finished', streamId: 'stream' })))
  screen.getByRole('link', { name: 'docs' })
})
