import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findTab } from '@main/projects'
import { parseLaunchParams } from '@shared/launch-params'
import { expect, it } from 'vitest'
import { createProject } from '../../../../test/builders/project'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { hasReceivedText } from '../transcripts/claude-transcript'
import { createInstructionRecords } from './instructions'

const INSTRUCTIONS = '[instructions:review]\nReview it'
const user = (content: unknown) => ({ type: 'user', message: { role: 'user', content } })

it.each([
  { sent: [], transcript: [], areMissing: true },
  { sent: ['Use fewer words'], transcript: [user('Use fewer words')], areMissing: true },
  {
    sent: [INSTRUCTIONS],
    transcript: [{ type: 'queue-operation', operation: 'enqueue', content: INSTRUCTIONS }],
    areMissing: true,
  },
  { sent: [INSTRUCTIONS], transcript: [user([{ type: 'text', text: INSTRUCTIONS }])], areMissing: false },
  {
    sent: [INSTRUCTIONS],
    transcript: [{ type: 'attachment', attachment: { source_uuid: 'a', prompt: INSTRUCTIONS } }],
    areMissing: false,
  },
])('after $sent, a transcript of $transcript lacks the instructions: $areMissing', async (row) => {
  const { connection, createTab } = await createProject()
  const { id } = await createTab('Ada', 'reviewer')
  const launchParams = JSON.stringify({ commandPath: 'commands/review.md', run: { id: 'r', state: 'forwarded' } })
  connection.run('UPDATE repository_window_tab SET launch_params = ? WHERE id = ?', launchParams, id)
  const path = join(temporaryFolder(), 'transcript.jsonl')
  writeFileSync(path, row.transcript.map((record) => `${JSON.stringify(record)}\n`).join(''))

  const instructions = createInstructionRecords(connection)
  for (const message of row.sent) instructions.noteSent(id, message)
  expect(await instructions.areMissing(id, (text) => hasReceivedText(path, text))).toBe(row.areMissing)
  const { run } = parseLaunchParams(findTab(connection, id)?.launch_params)
  expect(run).toEqual({ id: 'r', state: row.areMissing ? 'forwarded' : 'answered' })
})
