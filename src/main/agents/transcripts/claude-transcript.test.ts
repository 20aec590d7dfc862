/*
 * Checks how transcripts are replayed, cut back and searched, and how the path of a transcript is
 * found. Small builders make the lines, and most tests write them to a temporary file, run one
 * function on it and compare the result or the bytes left on disk. The tests of the last message
 * work on records in memory instead. The test of paths points the configuration folder at a
 * temporary one.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { encodeCwdForProjects, transcriptPathOf } from '@main/core/environment/claude-paths'
import { afterEach, expect, it, vi } from 'vitest'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import {
  awaitsAnswer,
  endsWithFinishedTurn,
  findReceivedMessages,
  loadReplayMessages,
  scrubDanglingToolUses,
} from './claude-transcript'

// Takes back the CLAUDE_CONFIG_DIR that the test of paths sets, even when that test fails halfway.
afterEach(() => void vi.unstubAllEnvs())

const line = (type: string, content: unknown, more = {}) => ({ type, message: { role: type, content }, ...more })
const call = (id: string, name = 'Bash') => line('assistant', [{ type: 'tool_use', id, name }])
const result = (id: string) => line('user', [{ type: 'tool_result', tool_use_id: id }])
/**
 * Strings are written as they are, so a test can mix broken lines with valid records. Each line
 * ends with a newline.
 */
const textOf = (lines: unknown[]) =>
  lines.map((each) => `${typeof each === 'string' ? each : JSON.stringify(each)}\n`).join('')

function writeTranscript(text: string): string {
  const path = join(temporaryFolder(), 'session.jsonl')
  writeFileSync(path, text)
  return path
}

it('replays the latest messages and every artifact, and no bookkeeping', async () => {
  // With room for two recent messages, these two are pushed out by later ones and must come back
  // as earlier artifacts. The call "b" around them is no artifact, so it is dropped with its
  // result.
  const artifact = [call('a', 'mcp__havrindel__compose_artifact'), result('a')]
  // Longer than one step of reading, in characters of several bytes.
  const latest = [line('user', 'ü'.repeat(100_001)), line('assistant', 'Done')]
  // Only the mode "prompt" makes this a message of the user. The copy below with
  // "task-notification" has to vanish.
  const duringTurn = { type: 'queued_command', source_uuid: 'during', prompt: 'Faster', commandMode: 'prompt' }
  const bookkeeping = [
    { type: 'attachment', message: { role: 'user' } },
    line('user', 'Caveat', { isMeta: true }),
    line('user', 'Summary', { isCompactSummary: true }),
    { type: 'attachment', attachment: { ...duringTurn, commandMode: 'task-notification' } },
    '{"type":"user",',
    'null',
  ]
  // The trim takes away the last newline, so the final message must be read from a line that has
  // no end.
  const path = writeTranscript(
    textOf([call('b'), ...artifact, result('b'), latest[0], ...bookkeeping, latest[1]]).trim(),
  )
  // Dropping "b" sets isCutOff, which goes on the first message returned, here the artifact's
  // call. Artifacts come before the recent messages.
  expect(await loadReplayMessages(path, 2)).toEqual([{ ...artifact[0], isCutOff: true }, artifact[1], ...latest])
  const sentDuringTurn = writeTranscript(textOf([{ type: 'attachment', attachment: duringTurn }]))
  expect(await loadReplayMessages(sentDuringTurn)).toEqual([line('user', 'Faster', { uuid: 'during' })])
  expect(await loadReplayMessages(`${path}.missing`)).toEqual([])
})

it.each([
  { lines: [line('user', 'ü'), call('a'), 'broken', result('a')], kept: 4 },
  { lines: [line('user', 'ü'.repeat(70_000)), call('a'), call('b'), result('b'), line('user', 'later')], kept: 1 },
  { lines: [call('a')], kept: 0 },
  { lines: [call('a'), result('a'), { ...call('a'), type: 'api-request-blob' }, line('assistant', 'Done')], kept: 4 },
])('keeps $kept lines, up to the last one at which every call had its result', async ({ lines, kept }) => {
  const path = writeTranscript(textOf(lines))
  const scrubbed = kept < lines.length
  expect(await scrubDanglingToolUses(path)).toEqual({ scrubbed, originalLines: lines.length, finalLines: kept })
  // The cut is a position in bytes. "ü" takes two of them in UTF-8, so a cut counted in characters
  // would leave too little of the second row's first line.
  expect(readFileSync(path, 'utf8')).toBe(textOf(lines.slice(0, kept)))
  // Without a cut both sides are false: no backup exists. After a cut, the backup must hold the
  // whole original text.
  expect(existsSync(`${path}.bak`) && readFileSync(`${path}.bak`, 'utf8')).toBe(scrubbed && textOf(lines))
})

it("keeps Claude Code's last account of the costs when it cuts the lines before it", async () => {
  const account = { type: 'cost-state', totalCostUSD: 2 }
  const end = { ...call('a'), timestamp: '2026-03-10T10:00:00Z' }
  // The first account lies before the open call and stays where it is. The second comes after the
  // call and would be lost with it, so it is appended again with the time of the call, the last
  // time seen.
  const path = writeTranscript(textOf([line('user', 'Go'), { ...account, totalCostUSD: 1 }, end, account]))
  await scrubDanglingToolUses(path)
  const kept = [line('user', 'Go'), { ...account, totalCostUSD: 1 }, { ...account, timestamp: end.timestamp }]
  expect(readFileSync(path, 'utf8')).toBe(textOf(kept))
})

// An id counts if it belongs to a user line, is the source of an attachment or was merged into
// another message. The queued text has not been read yet, and "x" is only the attachment line's
// own id. A set keeps the order of insertion, so "two" precedes the "one" merged into it.
it('finds the messages that were taken up as a turn, within a turn or together with others', async () => {
  const path = writeTranscript(
    textOf([
      line('user', 'Begin', { uuid: 'first' }),
      { type: 'queue-operation', operation: 'enqueue', content: 'Unread' },
      { type: 'attachment', uuid: 'x', attachment: { type: 'queued_command', source_uuid: 'during' } },
      line('user', 'One\nTwo', { uuid: 'two', mergedSendUuids: ['one'] }),
    ]),
  )
  expect([...(await findReceivedMessages(path))]).toEqual(['first', 'during', 'two', 'one'])
})

const said = (stop_reason: string | null) => ({ type: 'assistant', message: { stop_reason } })
// A null reason is ambiguous: it counts as finished only if no turn was known to be running. In
// the last row, the result answers the call that ends the session, so nothing more is expected of
// the agent.
it.each([
  { last: 'the end of a turn', messages: [said('end_turn')], isFinished: true, isWaiting: false },
  { last: 'a failure', messages: [said('stop_sequence')], isFinished: false, isWaiting: false },
  { last: 'a text of an old version', messages: [said(null)], isFinished: true, isWaiting: false },
  { last: 'a text of one at work', messages: [said(null)], turn: 'working', isFinished: false, isWaiting: false },
  { last: 'a result', messages: [call('a'), result('a')], isFinished: false, isWaiting: true },
  {
    last: 'the end of the session',
    messages: [call('a', 'mcp__havrindel__im_finished_ivra'), result('a')],
    isFinished: false,
    isWaiting: false,
  },
] as const)('after $last, a turn has finished: $isFinished, and the agent has to react: $isWaiting', (row) => {
  // The rows are readonly because of "as const", while both functions take a mutable array.
  const messages = [...row.messages]
  const turn = 'turn' in row ? row.turn : undefined
  expect([endsWithFinishedTurn(messages, turn), awaitsAnswer(messages)]).toEqual([row.isFinished, row.isWaiting])
})

it('finds transcripts by the real path, also under a shortened folder name', async () => {
  const home = temporaryFolder()
  vi.stubEnv('CLAUDE_CONFIG_DIR', home)
  // The colon, backslash, space, underscore and dot each become one hyphen, so ":\" gives two.
  expect(encodeCwdForProjects('C:\\my work\\my_app.x')).toBe('C--my-work-my-app-x')

  // 220 characters push the encoded path beyond 200, the length at which the folder's name is cut
  // below.
  const real = join(home, 'x'.repeat(220))
  mkdirSync(real)
  symlinkSync(real, join(home, 'link'))
  // The ending after the first 200 characters is arbitrary, so the folder can be found only by its
  // beginning.
  const path = join(home, 'projects', `${encodeCwdForProjects(real).slice(0, 200)}-other`, 's1.jsonl')
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, '')
  // The link's own path would encode to another name, so it has to be resolved first.
  expect(await transcriptPathOf(join(home, 'link'), 's1')).toBe(path)
  await expect(transcriptPathOf(real, '../s1')).rejects.toThrow('Invalid session id')
})
