import { expect, it } from 'vitest'
import type { History } from './opencode-feed'
import { findUnreceived } from './unreceived-messages'

const said = (text: string, created: number, role = 'user') =>
  ({ info: { role, time: { created } }, parts: [{ type: 'text', text }] }) as History[number]
const picture = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'AA==' } } as const

it('finds the messages that the server has not got, also when the user repeats one', () => {
  const sent = ['yes', 'yes', [{ type: 'text', text: 'Like this' } as const, picture]].map((content, index) => {
    return { content, sentAt: 100 + index }
  })
  expect(findUnreceived(sent, [said('yes', 50), said('Like this', 60)])).toEqual(sent)
  expect(findUnreceived(sent, [said('yes', 50), said('yes', 101), said('yes', 102, 'assistant')])).toEqual(
    sent.slice(1),
  )
  expect(findUnreceived(sent, [said('yes', 101), said('yes', 102), said('Like this', 103)])).toEqual([])
})
