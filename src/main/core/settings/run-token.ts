import { createHmac } from 'node:crypto'
import type { RunReference } from '@shared/agent-sessions'

/**
 * The token with which an isolated agent calls the HTTP bridge, for its own tab only. It is derived from the token in the
 * settings, which never enters a sandbox or container.
 */
export function tokenOfRun(secret: string, { tabId, runId = '' }: RunReference): string {
  const run = `${tabId}.${runId}`
  return `${run}.${createHmac('sha256', secret).update(run).digest('hex')}`
}

/** The run that a token was made for; undefined when it was not made with this secret. */
export function runOfToken(secret: string, token: string): RunReference | undefined {
  const [tabId = '', runId] = token.split('.')
  const run = { tabId, runId: runId || undefined }
  return secret && token === tokenOfRun(secret, run) ? run : undefined
}
