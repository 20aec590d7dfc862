import { errorMessageOf } from '@shared/error-message'
import {
  appendMessage,
  createFailureMessage,
  createIvraMessage,
  endTurn,
  getConversation,
  START_FAILURE,
} from '../conversation'
import { clearDispatchAndSession, patchTab } from '../tabs'

/** Frees a tab whose agent could not be started, and says why. The issue's label stays, so it waits for an agent again. */
export async function giveIssueBack(tabId: string, issueId: string, error: unknown): Promise<void> {
  const reason = errorMessageOf(error)
  endTurn(tabId, 'failed')
  const isTold = getConversation(tabId).messages.at(-1)?.content.includes(reason)
  const outlook = `Issue ${issueId} waits in the queue again. The next try is in a minute or more, by any idle agent.`
  appendMessage(tabId, createFailureMessage('start', isTold ? outlook : `${START_FAILURE} ${reason}\n\n${outlook}`))
  WindowBridge.updateTabStatus(tabId, `${START_FAILURE} ${reason.split('\n')[0]}`)
  // Without the mark, a click on an idle agent leads to New Task, and the whole reason is only in the chat.
  patchTab(tabId, { notificationState: 'turn_failed' })
  await clearDispatchAndSession(tabId)
}

/** Frees a tab whose issue was taken away while its agent was being started. */
export async function leaveIssue(tabId: string, issueId: string): Promise<void> {
  const message = `Not started: issue ${issueId} was taken from the queue, moved or assigned to someone else meanwhile.`
  endTurn(tabId, 'stopped')
  appendMessage(tabId, createIvraMessage(message, 'info'))
  WindowBridge.updateTabStatus(tabId, message)
  await clearDispatchAndSession(tabId)
}
