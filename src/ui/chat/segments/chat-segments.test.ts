import type { ChatMessage } from '@ui/session/conversation'
import { expect, it } from 'vitest'
import { createToolCall as call, createAssistantMessage as says } from '../../../../test/builders/chat'
import { buildChatSegments, type ChatSegment, isSameSegment } from './chat-segments'

const system = (fields: Partial<ChatMessage>): ChatMessage => ({ id: 's', role: 'system', content: '', ...fields })

it.each([
  {
    what: 'groups consecutive calls, but never an edit',
    messages: [says(['a', call('Read'), call('Grep'), 'b', call('Edit'), call('Bash')])],
    segments: ['text', 'Read+Grep', 'text', 'Edit', 'Bash'],
  },
  {
    what: 'joins groups across messages',
    messages: [says([call('Grep')]), says([call('Glob')]), says([call('mcp__fs__write')]), says([call('Bash')])],
    segments: ['Grep+Glob', 'mcp__fs__write', 'Bash'],
  },
  {
    what: "keeps a sub-agent's calls apart from the one that started it",
    messages: [
      says([call('Read')]),
      says([call('Agent')]),
      ...['Grep', 'Glob'].map((name) => says([call(name)], { parentToolUseId: 'a' })),
      says([call('Bash')]),
    ],
    segments: ['Read+Agent', 'Grep+Glob', 'Bash'],
  },
  {
    what: 'ends a group at blank thinking, but not at blank text',
    messages: [says([call('Read'), ' ', call('Grep'), { type: 'thinking', thinking: '' }, call('Glob')])],
    segments: ['Read+Grep', 'thinking', 'Glob'],
  },
  {
    what: 'keeps an empty text only while it streams',
    messages: [says(['']), says(['', ''], { isStreaming: true })],
    segments: ['text'],
  },
  {
    what: 'shows a failed artifact as a failed call',
    messages: [says([call('compose_artifact'), call('compose_artifact', {}, { status: 'error' })])],
    segments: ['artifact-indicator', 'compose_artifact'],
  },
  {
    what: 'tells system messages apart',
    messages: [
      system({ wasStopped: true }),
      system({ wasStopped: true, learningCommand: 'work' }),
      system({ compactBoundary: { trigger: 'auto', preTokens: 1 } }),
    ],
    segments: ['system', 'learning', 'compact-boundary'],
  },
])('$what', ({ messages, segments }) => {
  const describe = (segment: ChatSegment) =>
    segment.kind === 'tool-group' ? segment.toolCalls.map(({ name }) => name).join('+') : segment.kind
  expect(buildChatSegments(messages).map(describe)).toEqual(segments)
  // The second build reads the cache, which joining must not have changed.
  expect(buildChatSegments(messages).map(describe)).toEqual(segments)
})

it('changes only the last segment while a message streams', () => {
  const earlier = [says(['a']), says([call('Read')]), says([call('Grep')])]
  const build = (text: string) => buildChatSegments([...earlier, says([text], { id: 'last', isStreaming: true })])
  const [before, after] = [build('Hel'), build('Hello')]

  expect(after.map(({ key }) => key)).toEqual(before.map(({ key }) => key))
  expect(after.map((segment, index) => isSameSegment(segment, before[index] as ChatSegment))).toEqual([
    true,
    true,
    false,
  ])
})
