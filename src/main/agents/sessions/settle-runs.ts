import type { DatabaseConnection } from '@main/core/database/connection'
import { findTranscript } from '@main/core/environment/claude-paths'
import { listTabsOfProject, readUnfinishedMessages, type TabRow } from '@main/projects'
import { parseLaunchParams } from '@shared/launch-params'
import { hasReceivedText, holdsAnswer } from '../transcripts/claude-transcript'
import type { InstructionRecords } from './instructions'
import { storeAnswer } from './record-answer'

interface SettleNeeds {
  connection: DatabaseConnection
  instructions: InstructionRecords
  isRunning(tabId: string): boolean
}

/**
 * Corrects the stored runs of a project's ended agents by their transcripts. The answers of a Claude Code in a terminal
 * are read from there with a delay, so Ivra may have ended before it knew of them, and would begin the task again.
 */
export async function settleRuns(needs: SettleNeeds, projectId: string): Promise<void> {
  const ended = listTabsOfProject(needs.connection, projectId).filter(({ id }) => !needs.isRunning(id))
  await Promise.all(ended.map((tab) => settleRun(needs, tab)))
}

async function settleRun(needs: SettleNeeds, { id, runtime, session_id, launch_params }: TabRow): Promise<void> {
  const { run } = parseLaunchParams(launch_params)
  if (runtime !== 'claude' || !session_id || (run?.state !== 'asked' && run?.state !== 'instructed')) return
  const transcript = await findTranscript(session_id)
  // It lies in a sandbox, or Claude Code was killed before it wrote anything.
  if (!transcript) return
  if (run.state === 'instructed') {
    const willGet = (text: string) => !!readUnfinishedMessages(needs.connection, id)?.includes(text)
    await needs.instructions.areMissing(id, async (text) => willGet(text) || hasReceivedText(transcript, text))
  } else if (await holdsAnswer(transcript)) storeAnswer(needs.connection, id, run.id)
}
