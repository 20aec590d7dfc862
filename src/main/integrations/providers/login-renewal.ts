import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { AuthMethod } from '@shared/schema/havrindel/v1/credential_pb'

const MARGIN_MS = 5 * 60_000

/** Refreshes OAuth tokens before they expire. Concurrent requests for one account share a single refresh. */
export class LoginRenewal {
  readonly #running = new Map<string, Promise<ProviderCredential>>()
  readonly #renew: (credentialKey: string) => Promise<ProviderCredential>

  constructor(renew: (credentialKey: string) => Promise<ProviderCredential>) {
    this.#renew = renew
  }

  async ensureFresh(credentialKey: string, credential: ProviderCredential): Promise<ProviderCredential> {
    if (!expiresWithin(MARGIN_MS, credential)) return credential
    return this.renew(credentialKey).catch((error) => {
      // The sign-in service can be down while the rest of the provider works.
      if (expiresWithin(0, credential)) throw error
      return credential
    })
  }

  renew(credentialKey: string): Promise<ProviderCredential> {
    const running =
      this.#running.get(credentialKey) ?? this.#renew(credentialKey).finally(() => this.#running.delete(credentialKey))
    this.#running.set(credentialKey, running)
    return running
  }
}

/** A missing or invalid expiry time never counts as expiring. */
function expiresWithin(ms: number, { authMethod, refreshToken, tokenExpiry }: ProviderCredential): boolean {
  return authMethod === AuthMethod.OAUTH && refreshToken !== '' && Date.parse(tokenExpiry) <= Date.now() + ms
}
