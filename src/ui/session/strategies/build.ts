import { syncWithBase } from './git-steps'
import { BUG_FIX_GREETINGS, FEATURE_GREETINGS, greet, OTHER_GREETINGS } from './greetings'
import type { StartupStrategy } from './strategy'

const FEATURE = { label: 'Build a new feature', description: 'Design and implement something new' }
const BUG = { label: 'Fix a bug', description: 'Investigate and resolve a defect' }
const GUARDRAILS = {
  label: 'Set up quality standards first',
  description: 'Recommended — define the guardrails agents follow before they start working',
}

/** Finds out what the user wants planned, unless they have said it already. */
export const buildStrategy: StartupStrategy = async (context) => {
  const { initialMessage = '', hasAttachments } = context
  const hasTask = Boolean(initialMessage || hasAttachments)
  // First, so that the chat shows it also when the sync fails.
  if (hasTask) context.emitUserMessage(initialMessage)
  context.emitMessage(`Syncing worktree from ${context.base.ref}…`, 'info')
  if (await syncWithBase(context, { showSender: true })) context.emitMessage('Worktree synced', 'info')

  if (hasTask) return { initialMessage: `[route:other] ${initialMessage}` }

  const options = context.hasGuardrails ? [FEATURE, BUG] : [FEATURE, BUG, GUARDRAILS]
  const { label, isOther, text = '' } = await context.askChoice('What are we building today?', options)
  if (isOther) {
    greet(context, OTHER_GREETINGS)
    return { initialMessage: `[route:other] ${text}` }
  }
  if (label === GUARDRAILS.label) {
    context.launchCommand('guardrail')
    context.emitMessage(
      "I've opened a Guardrails session — head over to that tab to set up your quality standards. When you're done, come back and launch Build again.",
      'response',
    )
    return null
  }
  const isBug = label === BUG.label
  greet(context, isBug ? BUG_FIX_GREETINGS : FEATURE_GREETINGS)
  return { initialMessage: isBug ? '[route:fix]' : '[route:build]' }
}
