import { AuthMethod, type ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { PartlyDoneError } from '../composites/partly-done-error'
import { ApiError } from '../http/api-error'

/** Whether a call failed on an expired OAuth token, and can be retried without repeating a write. */
export function canRetryWithNewLogin(error: unknown, { authMethod }: ProviderCredential): boolean {
  return authMethod === AuthMethod.OAUTH && !(error instanceof PartlyDoneError) && isUnauthorizedError(error)
}

function isUnauthorizedError(error: unknown): boolean {
  if (error instanceof ApiError) return error.status === 401
  if (!(error instanceof Error)) return false
  // Ignore a 401 that is an issue number or part of a URL.
  const message = error.message
    .replace(/https?:\/\/\S+/gi, '')
    .replace(/\bissue\s+\d+/gi, '')
    .replace(/(#|\b[A-Z][A-Z0-9_]*-)\d+/g, '')
  return /\b401\b|unauthorized/i.test(message)
}
