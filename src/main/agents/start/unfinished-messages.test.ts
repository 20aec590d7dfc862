import { expect, it } from 'vitest'
import { createUserMessage } from '../claude/claude-session'
import { findAddedMessages, parseUnfinishedMessages } from './unfinished-messages'

it('reads the messages that each engine has stored, and those to Claude Code by an earlier version', () => {
  const former = createUserMessage('Add a basket')
  const stored = [
    { content: 'With a handle', uuid: 'a-b-c-d-e' },
    { content: 'And a lid', sentAt: 1 },
  ]
  expect(parseUnfinishedMessages(JSON.stringify([former, ...stored]))).toEqual([
    { content: 'Add a basket', uuid: former.uuid },
    ...stored,
  ])
  expect(parseUnfinishedMessages(null)).toEqual([])
})

it('adds to a task that begins anew what the user had sent, and nothing of another task', () => {
  const stored = [{ content: 'Add a basket' }, { content: 'With a handle' }]
  expect(findAddedMessages(stored, 'Add a basket')).toEqual([{ content: 'With a handle' }])
  expect(findAddedMessages(stored, 'Add a checkout')).toEqual([])
})
