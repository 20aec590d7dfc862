import { errorMessageOf } from '@shared/error-message'
import { signInAdvice } from '../http/sign-in-advice'
import { type AuthorizationServer, postOAuthRequest, type Tokens, tokensOf } from './token-endpoint'

/** Exchanges a refresh token for new tokens, or returns the reason for the failure as text. */
export async function exchangeRefreshToken(
  server: AuthorizationServer,
  refreshToken: string,
): Promise<Tokens | string> {
  const { name, tokenPath, refreshScope, quotesFailures } = server.provider
  try {
    const { ok, status, fields, failureText } = await postOAuthRequest(server, tokenPath, {
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
      ...(refreshScope && { scope: refreshScope }),
    })
    // A refresh token that has expired or was revoked is refused with 400, 401 or 403; by GitHub with 200 and an error.
    const advice = ok || [400, 401, 403].includes(status) ? ` — ${signInAdvice(name, `Sign in to ${name}`)}` : ''
    if (!ok && quotesFailures) return `Token refresh failed (${status}): ${failureText}${advice}`
    if (!ok) throw new Error(`${name} token refresh failed: ${status}${advice}`)
    if (fields.error) return `${fields.error_description || fields.error}${advice}`
    const tokens = tokensOf(fields)
    // Providers that do not rotate refresh tokens leave it out of the answer.
    return tokens
      ? { ...tokens, refreshToken: tokens.refreshToken || refreshToken }
      : 'No access token received from refresh'
  } catch (error) {
    return `Token refresh failed: ${errorMessageOf(error)}`
  }
}
