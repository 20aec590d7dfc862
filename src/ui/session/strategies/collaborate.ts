import { syncWithBase } from './git-steps'
import { COLLABORATE_GREETINGS, greet } from './greetings'
import { report } from './steps'
import type { StartupStrategy } from './strategy'

export const collaborateStrategy: StartupStrategy = async (context) => {
  context.emitMessage('Syncing worktree…', 'info')
  const isLatest = await syncWithBase(context, { mergeFailure: 'Failed to sync', explainsConflict: false })
  if (isLatest) report(context, 'Worktree synced')

  const { initialMessage = '' } = context
  if (initialMessage) context.emitUserMessage(initialMessage)
  else greet(context, COLLABORATE_GREETINGS)
  return { initialMessage }
}
