import { expect, it } from 'vitest'
import { createUserMessage } from '../claude/claude-session'
import { findAddedMessages, parseUnfinishedMessages } from './unfinished-messages'

it('reads the messages that each engine has stored', () => {
  const ofClaude = createUserMessage('Add a basket')
  const ofOpenCode = { content: 'With a handle', sentAt: 1 }
  expect(parseUnfinishedMessages(JSON.stringify([ofClaude, ofOpenCode]))).toEqual([
    { content: 'Add a basket', uuid: ofClaude.uuid },
    ofOpenCode,
  ])
  expect(parseUnfinishedMessages(null)).toEqual([])
})

it('adds to a task that begins anew what the user had sent, and nothing of another task', () => {
  const stored = [{ content: 'Add a basket' }, { content: 'With a handle' }]
  expect(findAddedMessages(stored, 'Add a basket')).toEqual([{ content: 'With a handle' }])
  expect(findAddedMessages(stored, 'Add a checkout')).toEqual([])
})
