import { create } from '@bufbuild/protobuf'
import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import {
  CredentialService,
  GetCredentialsRequestSchema,
  type ProviderCredential,
  RefreshOAuthTokenRequestSchema,
} from '@shared/schema/havrindel/v1/credential_pb'
import { serverOf } from '../credentials/base-url'
import { readStoredAccounts } from '../credentials/stored-accounts'
import { type GitLogin, gitLoginOf } from '../git/git-login'
import { hostOf } from '../public-hosts'
import { type RemoteMatch, resolveRemoteCredential } from '../remotes/resolve-remote-credential'
import { LoginRenewal } from './login-renewal'

export interface Account {
  /** "github", or "github:repo:<project id>" for the account of one project. */
  key: string
  credential: ProviderCredential
}

interface Scope {
  projectId?: string
  host?: string
}

/** Callers treat this as "the project is not connected yet". */
export class MissingAccountError extends Error {
  override readonly name = 'MissingAccountError'

  constructor(provider = '(none)') {
    super(`No credentials configured for provider: ${provider}`)
  }
}

/** The project may well be connected: the accounts are stored, but the system's key store has their key. */
export class LockedAccountsError extends Error {
  override readonly name = 'LockedAccountsError'

  constructor() {
    const advice = 'Unlock it, or connect them again in the settings.'
    super(`The connected accounts cannot be read while the system's key store is locked. ${advice}`)
  }
}

/** Decides which stored account serves a request, and hands it out with a fresh token. */
export function createAccounts(registry: ServiceRegistry) {
  const service = callsOf(registry, CredentialService)
  const renewal = new LoginRenewal(async (provider) => {
    const renewed = await service.refreshOAuthToken(create(RefreshOAuthTokenRequestSchema, { provider }))
    if (!renewed.success || !renewed.credential) throw new Error(renewed.message || 'Token refresh failed')
    return renewed.credential
  })

  /** The project's own account, or else the shared one; with a host, only an account on that host. */
  async function lookUp(provider: string | undefined, { projectId, host }: Scope): Promise<Account | undefined> {
    const stored = await readStoredAccounts(registry)
    for (const key of [`${provider}:repo:${projectId}`, `${provider}`]) {
      const credential = stored[key]
      if (credential?.token && (!host || belongsTo(credential, provider, host))) return { key, credential }
    }
  }

  async function areLocked(): Promise<boolean> {
    const { unreadable, encryptionAvailable } = await service.getCredentials(create(GetCredentialsRequestSchema))
    return unreadable && !encryptionAvailable
  }

  return {
    lookUp,
    areLocked,

    /** Like `lookUp`, but refreshes an expiring token, and throws when there is no account. */
    async find(provider: string | undefined, scope: Scope): Promise<Account> {
      const account = await lookUp(provider, scope)
      if (!account) throw (await areLocked()) ? new LockedAccountsError() : new MissingAccountError(provider)
      return { ...account, credential: await renewal.ensureFresh(account.key, account.credential) }
    },

    /** The remote that an account is stored for, with the login for git there. */
    async match(remoteUrls: string[], projectId?: string): Promise<{ resolved?: RemoteMatch; login?: GitLogin }> {
      const stored = await readStoredAccounts(registry)
      const resolved = resolveRemoteCredential(remoteUrls, stored, projectId)
      const credential = resolved && stored[resolved.credentialKey]
      if (!credential) return {}
      // A push over SSH works without a token.
      const fresh = await renewal.ensureFresh(resolved.credentialKey, credential).catch(() => credential)
      return { resolved, login: gitLoginOf(resolved.provider, fresh) }
    },

    /** Renews a refused token, unless a parallel request has replaced it meanwhile. */
    async renew({ key, credential }: Account): Promise<void> {
      const stored = await readStoredAccounts(registry)
      if (stored[key]?.token === credential.token) await renewal.renew(key)
    },
  }
}

/** Only GitHub and GitLab can be self-hosted. */
function belongsTo(credential: ProviderCredential, provider: string | undefined, host: string): boolean {
  if (provider !== 'github' && provider !== 'gitlab') return true
  return hostOf(serverOf(provider, credential)) === host
}
