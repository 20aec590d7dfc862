/*
 * Sends the user to a provider's consent page and later trades the returned code for tokens. For
 * PKCE providers `authorizationUrl` has to run first on the same instance, because it leaves the
 * verifier in memory under the state and `exchange` takes it out again. Tokens come back as an
 * object and expected failures as text, so a caller tells them apart by type. Some failures are
 * thrown instead, depending on the provider's `quotesFailures`.
 */
import { logger } from '@main/core/logging/logger'
import { errorMessageOf } from '@shared/error-message'
import type { RedirectProvider } from './oauth-providers'
import { computeCodeChallenge, generateCodeVerifier } from './pkce'
import { type AuthorizationServer, postOAuthRequest, type Tokens, tokensOf } from './token-endpoint'

type RedirectServer = AuthorizationServer<RedirectProvider>

/** The authorization code grant. Remembers the PKCE verifier of each sign-in until its code is exchanged. */
export class CodeGrant {
  /** By state. */
  readonly #pendingPkceVerifiers = new Map<string, string>()

  authorizationUrl({ provider, client }: RedirectServer, redirectUri: string, state: string): string {
    const { page, query } = provider.authorization()
    const parameters = new URLSearchParams({
      client_id: client.clientId,
      redirect_uri: redirectUri,
      response_type: 'code',
      state,
      ...query,
    })
    if (provider.usesPkce) {
      const verifier = generateCodeVerifier()
      this.#pendingPkceVerifiers.set(state, verifier)
      parameters.set('code_challenge', computeCodeChallenge(verifier))
      parameters.set('code_challenge_method', 'S256')
    }
    return `${page}?${parameters}`
  }

  /** `stateAndCode` is "<state>:<code>"; without PKCE the bare code does too. A text says why there are no tokens. */
  async exchange(server: RedirectServer, redirectUri: string, stateAndCode: string): Promise<Tokens | string> {
    const { name, tokenPath, usesPkce, quotesFailures } = server.provider
    // Without PKCE the state is only cut off, not looked up. The prefix must be exactly 64
    // lowercase hex digits and a colon, so a bare code passes unchanged, even one with a colon of
    // its own.
    const proof = usesPkce
      ? this.#takeVerifier(name, stateAndCode)
      : { code: stateAndCode.replace(/^[0-9a-f]{64}:/, '') }
    if (typeof proof === 'string') {
      logger.warn('credential', 'pkce', proof)
      return proof
    }

    const request = { grant_type: 'authorization_code', redirect_uri: redirectUri, ...proof }
    try {
      const { ok, status, fields, failureText } = await postOAuthRequest(server, tokenPath, request)
      if (!ok && quotesFailures) return `Token exchange failed (${status}): ${failureText}`
      if (!ok) throw new Error(`${name} token exchange failed: ${status}`)
      if (fields.error) return fields.error_description || fields.error
      return tokensOf(fields) ?? `No access token received from ${name}`
    } catch (error) {
      // This also catches the error thrown above for a bad status, which only arises without
      // `quotesFailures` and therefore passes through unchanged.
      if (!quotesFailures) throw error
      return `Token exchange failed: ${errorMessageOf(error)}`
    }
  }

  #takeVerifier(name: string, stateAndCode: string): Record<string, string> | string {
    const colon = stateAndCode.indexOf(':')
    if (colon < 0) return `Invalid code format — expected state:code for ${name} PKCE flow`
    const state = stateAndCode.slice(0, colon)
    const verifier = this.#pendingPkceVerifiers.get(state)
    if (!verifier) return 'No pending PKCE verifier found for this state — flow may have expired'
    // The verifier is gone before the request is sent, so a code whose exchange fails cannot be
    // tried again; the user has to start a new sign-in.
    this.#pendingPkceVerifiers.delete(state)
    return { code: stateAndCode.slice(colon + 1), code_verifier: verifier }
  }
}
