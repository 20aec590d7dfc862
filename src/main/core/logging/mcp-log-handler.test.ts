/*
 * Feeds the handler messages of two connections under a clock that the test sets by hand, and
 * compares the entry made from each. The calls build on one another: requests are remembered by
 * the handler, and later responses find them and use them up, so their order matters.
 */
import type { LogEntry } from '@shared/log-entry'
import { expect, it } from 'vitest'
import { createMcpLogHandler } from './mcp-log-handler'

it('describes the traffic of several agents', () => {
  const entries: LogEntry[] = []
  let clock = 0
  const handle = createMcpLogHandler({ append: (entry) => entries.push(entry) }, () => clock)
  // Empty objects suffice, because a connection is told apart by identity alone.
  const [one, other] = [{}, {}]
  const log = (connection: object, direction: 'in' | 'out', content: unknown) => {
    handle({ direction, timestamp: 'then', content }, connection)
    // Takes the new entry off the list, checks the fields that all entries share, and returns only
    // what differs.
    const { timestamp, category, data, ...described } = entries.pop() as LogEntry
    expect({ timestamp, category, data }).toEqual({ timestamp: 'then', category: 'mcp', data: content })
    return described
  }

  // The number 0 is falsy but a valid id, so it must not be taken for a notification.
  const call = { id: 0, method: 'tools/call', params: { name: 'get_issue' } }
  expect(log(one, 'in', call)).toEqual({
    level: 'info',
    subcategory: 'get_issue',
    message: 'mcp request: get_issue',
  })
  // The same id on the other connection must not replace the first request.
  log(other, 'in', { id: 0, method: 'tools/list' })
  // The message rounds 1.6 to 2ms, while `durationMs` keeps the exact value.
  clock = 1.6
  expect(log(one, 'out', { id: 0, result: {} })).toEqual({
    level: 'info',
    subcategory: 'get_issue',
    message: 'mcp response: get_issue (2ms)',
    durationMs: 1.6,
  })
  expect(log(other, 'out', { id: 0, error: {} })).toEqual({
    level: 'error',
    subcategory: 'tools/list',
    message: 'mcp error: tools/list',
    durationMs: 1.6,
  })
  // The first answer removed the request, so a second one finds neither a name nor a duration.
  expect(log(other, 'out', { id: 0, error: {} })).toEqual({
    level: 'error',
    subcategory: 'unknown',
    message: 'mcp error: unknown',
  })

  expect(
    [
      log(one, 'out', { id: 9, result: {} }),
      log(one, 'in', { method: 'tools/call' }),
      log(one, 'out', { method: 'notifications/progress' }),
      log(one, 'in', { id: 1, result: {} }),
      log(one, 'out', null),
    ].map(({ message }) => message),
  ).toEqual([
    'mcp response: unknown',
    'mcp notification: tools/call',
    'mcp server notification: notifications/progress',
    'mcp inbound: message',
    'mcp outbound: message',
  ])
})
