import { errorMessageOf } from '@shared/error-message'
import { type AuthorizationServer, postOAuthRequest, type Tokens, tokensOf } from './token-endpoint'

/** A text says why there are no new tokens. */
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
    if (!ok && quotesFailures) return `Token refresh failed (${status}): ${failureText}`
    if (!ok) throw new Error(`${name} token refresh failed: ${status}`)
    if (fields.error) return fields.error_description || fields.error
    const tokens = tokensOf(fields)
    // Providers that do not rotate refresh tokens leave it out of the answer.
    return tokens
      ? { ...tokens, refreshToken: tokens.refreshToken || refreshToken }
      : 'No access token received from refresh'
  } catch (error) {
    return `Token refresh failed: ${errorMessageOf(error)}`
  }
}
