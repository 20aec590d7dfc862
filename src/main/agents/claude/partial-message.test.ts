import type { SDKMessage, SDKPartialAssistantMessage } from '@anthropic-ai/claude-agent-sdk/core'
import { expect, it } from 'vitest'
import { foldPartialMessage } from './partial-message'

const record = (fields: object) => ({ parent_tool_use_id: null, ...fields }) as unknown as SDKMessage
const stream = (event: object, fields = {}) => record({ type: 'stream_event', event, ...fields })
const start = (type: string) => stream({ type: 'content_block_start', index: 0, content_block: { type } })
const text = (text: string, fields = {}) =>
  stream({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } }, fields)

it.each([
  { what: 'joins the deltas of a block', records: [start('text'), text('Hel'), text('lo')], kept: ['text', 'Hello'] },
  { what: 'leaves out complete blocks', records: [text('Hello'), record({ type: 'assistant' })], kept: [] },
  {
    what: 'begins anew with a retry',
    records: [text('Hel'), stream({ type: 'message_start' }), text('H')],
    kept: ['H'],
  },
  { what: 'ends with the turn', records: [text('Hel'), record({ type: 'result' })], kept: [] },
  {
    what: 'ignores sub-agents',
    records: [
      text('Hel'),
      record({ type: 'assistant', parent_tool_use_id: 'a' }),
      text('x', { parent_tool_use_id: 'a' }),
    ],
    kept: ['Hel'],
  },
])('$what', ({ records, kept }) => {
  const partial = records.reduce<SDKPartialAssistantMessage[]>(foldPartialMessage, [])
  const contents = partial.map(({ event }) => {
    if (event.type === 'content_block_start') return event.content_block.type
    return event.type === 'content_block_delta' && 'text' in event.delta && event.delta.text
  })
  expect(contents).toEqual(kept)
})
