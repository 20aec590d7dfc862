import { errorMessageOf } from '@shared/error-message'
import { ApiClient } from '../http/api-client'
import { publicHosts } from '../public-hosts'

interface SlackResult {
  success: boolean
  message: string
}

export function testSlackConnection(token: string): Promise<SlackResult> {
  return callSlack(token, 'auth.test', undefined, { done: 'Token is valid', failed: 'Connection failed' })
}

export function sendSlackMessage(token: string, channel: string, text: string, username: string): Promise<SlackResult> {
  const message = { channel, text, ...(username && { username }) }
  return callSlack(token, 'chat.postMessage', message, { done: 'Message sent', failed: 'Failed to send' })
}

/** Every problem is a result, never an error. */
async function callSlack(
  token: string,
  method: string,
  json: object | undefined,
  texts: { done: string; failed: string },
): Promise<SlackResult> {
  const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
  const api = new ApiClient({ name: 'Slack API', root: publicHosts().slack, headers })
  try {
    const { ok, error } = await api.json<{ ok?: boolean; error?: string }>(`/api/${method}`, { method: 'POST', json })
    return ok
      ? { success: true, message: texts.done }
      : { success: false, message: `Slack error: ${error || 'unknown'}` }
  } catch (error) {
    return { success: false, message: `${texts.failed}: ${errorMessageOf(error)}` }
  }
}
