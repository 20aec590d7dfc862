import { syncWithBase } from './git-steps'
import { COLLABORATE_GREETINGS, greet } from './greetings'
import { report } from './steps'
import type { StartupStrategy } from './strategy'

export const collaborateStrategy: StartupStrategy = async (context) => {
  const { initialMessage = '', hasAttachments } = context
  const hasTask = Boolean(initialMessage || hasAttachments)
  // First, so that the chat shows it also when the sync fails.
  if (hasTask) context.emitUserMessage(initialMessage)
  context.emitMessage('Syncing worktree…', 'info')
  const isLatest = await syncWithBase(context, { mergeFailure: 'Failed to sync', explainsConflict: false })
  if (isLatest) report(context, 'Worktree synced')

  if (!hasTask) greet(context, COLLABORATE_GREETINGS)
  return { initialMessage }
}
