/*
 * Writes one rollout in the older format and checks that it is found by its thread and replayed as
 * session events. It covers a finished turn, a turn that is still open and a last line that was
 * cut off.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { findRolloutByThreadId, loadRolloutReplay } from './codex-rollout'

const event = (type: string, fields = {}) => ({ type: 'event_msg', payload: { type, ...fields } })

it('finds and replays the rollout of an older Codex', async () => {
  const path = join(temporaryFolder(), 'rollout.jsonl')
  // The header is the only place that names the thread, as the file name does not contain it.
  // There is no "session_meta" record, so the replay has no "thread-started" event.
  const records = [
    { type: 'session_header', thread_id: 'thread' },
    event('task_started'),
    event('user_message', { message: '<system>\nRules\n</system>\n\nHello' }),
    event('agent_reasoning', { text: 'abc' }),
    {
      type: 'response_item',
      item: { type: 'mcp_tool_call', id: 'a', tool: 'compose_artifact', args: { title: 'Plan' } },
    },
    event('task_complete'),
    event('task_started'),
    event('agent_message', { message: 'abc' }),
  ]
  // The unfinished last line must be skipped without losing the records before it.
  writeFileSync(path, `${records.map((record) => JSON.stringify(record)).join('\n')}\n{"cut off`)

  expect(await findRolloutByThreadId('thread', join(path, '..'))).toBe(path)
  expect(await findRolloutByThreadId('other', join(path, '..'))).toBeUndefined()
  // The second turn has no completion, so its events end with the message. The ids are hashes of
  // the text: "abc" gives 97, then 97 * 31 + 98 = 3105, then 3105 * 31 + 99 = 96354, which is
  // "22ci" in base 36.
  expect(await loadRolloutReplay(path)).toEqual({
    replayEvents: [
      { type: 'user-input', text: 'Hello' },
      { type: 'turn-started' },
      { type: 'item', phase: 'completed', item: { id: 'replay-reasoning-22ci', type: 'reasoning', text: 'abc' } },
      { type: 'turn-completed', usage: { input_tokens: 0, output_tokens: 0 } },
      { type: 'turn-started' },
      { type: 'item', phase: 'completed', item: { id: 'replay-agent-22ci', type: 'agent_message', text: 'abc' } },
    ],
    artifacts: [{ id: 'a', input: { title: 'Plan' } }],
  })
})
