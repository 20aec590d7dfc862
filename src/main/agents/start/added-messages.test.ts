import { expect, it } from 'vitest'
import { createUserMessage } from '../claude/claude-session'
import { findAddedMessages } from './added-messages'

it.each([
  { engine: 'Claude Code', store: createUserMessage },
  { engine: 'OpenCode', store: (content: string) => ({ content, sentAt: 1 }) },
])('adds to a task that begins anew what the user had sent to $engine, and nothing of another task', ({ store }) => {
  const stored = [store('Add a basket'), store('With a handle')]
  expect(findAddedMessages(stored, 'Add a basket')).toEqual(['With a handle'])
  expect(findAddedMessages(stored, 'Add a checkout')).toEqual([])
})
