import { existsSync } from 'node:fs'
import { expect, it, onTestFinished } from 'vitest'
import type { SessionEvents } from '../sessions/session-events'
import { CodexSession } from './codex-session'

/** Reports its input and arguments as an item. The last line of the input says how it goes on. */
const CODEX = `const input = require('node:fs').readFileSync(0, 'utf8')
  console.log(JSON.stringify({ type: 'thread.started', thread_id: 'thread' }))
  console.log(JSON.stringify({ type: 'item.completed', item: { input, args: process.argv.slice(1) } }))
  if (input.endsWith('fail')) { console.error('No login'); process.exitCode = 2 }
  if (input.endsWith('babble')) console.log('Not JSON')
  if (input.endsWith('stall')) setInterval(() => {}, 1000)`

it('runs turns in order, goes on after a failed one, and drops those that wait when it is killed', async () => {
  const turns: { input: string; args: string[] }[] = []
  const errors: string[] = []
  function broadcastSdkEvent(_kind: string, { event, error }: { event?: { item?: never }; error?: Error }) {
    if (event?.item) turns.push(event.item)
    if (error) errors.push(error.message.trim())
  }
  const session = new CodexSession({
    ...{ tabId: 't', command: process.execPath, args: ['-e', CODEX, '--'], env: {}, systemPrompt: 'Rules' },
    ...{ resumeThreadId: undefined, storeSessionId() {}, setApprovalPolicy() {} },
    events: { broadcastSdkEvent } as unknown as SessionEvents,
  })
  onTestFinished(() => session.kill())

  const picture = { type: 'image', source: { type: 'base64', media_type: 'image/webp', data: 'AAAA' } } as const
  for (const message of ['fail', 'babble', [picture, { type: 'text', text: 'stall' } as const], 'never']) {
    session.send(message)
  }
  await expect.poll(() => turns, { timeout: 15_000 }).toHaveLength(3)
  const file = turns[2]?.args.at(-1) ?? ''
  expect(existsSync(file)).toBe(true)
  await session.kill()

  expect(turns).toEqual([
    { input: '<system>\nRules\n</system>\n\nfail', args: [] },
    { input: 'babble', args: ['resume', 'thread'] },
    { input: 'stall', args: ['resume', 'thread', '--image', expect.stringMatching(/\.webp$/)] },
  ])
  expect(errors).toEqual(['Codex Exec exited with code 2: No login', 'Failed to parse item: Not JSON'])
  expect(existsSync(file)).toBe(false)
})
