/*
 * Combines the grants, the settings and the account store into starting a sign-in, completing it
 * and refreshing its tokens. Each operation derives the provider family from the request, then
 * picks the server and client, and leaves the token requests to the matching grant. `start` stores
 * nothing and throws when it cannot proceed, while the other two report expected refusals as an
 * `Outcome` without success. Errors thrown by a grant pass through to the caller. A PKCE sign-in
 * must be completed on the same object that started it.
 */
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import {
  AuthMethod,
  type CompleteOAuthFlowRequest,
  type ProviderCredential,
  ProviderCredentialSchema,
  type StartOAuthFlowRequest,
  type StartOAuthFlowResponseSchema,
} from '@shared/schema/havrindel/v1/credential_pb'
import { testProviderConnection } from '../credentials/connection-tests'
import { hostOf } from '../public-hosts'
import { CodeGrant } from './code-grant'
import { exchangeDeviceCode, requestDeviceCode } from './device-grant'
import { findJiraSite } from './jira-site'
import { OAUTH_SETTINGS, type OAuthConfig } from './oauth-config'
import { familyOf, OAUTH_PROVIDERS, type OAuthProvider, type ProviderFamily } from './oauth-providers'
import { exchangeRefreshToken } from './refresh-grant'
import type { AuthorizationServer } from './token-endpoint'

export interface OAuthNeeds {
  config: OAuthConfig
  /** Makes a state that the returning link is checked against. */
  generateState(): string
  redirectUriFor(provider: string): Promise<string>
  openExternal(url: string): Promise<void>
}

interface StoredAccounts {
  read(key: string): ProviderCredential | undefined
  write(key: string, credential: ProviderCredential): void
}

/**
 * `credential` is present on success only; `failure` never sets it.
 */
interface Outcome {
  success: boolean
  message: string
  credential?: ProviderCredential
}

/** A self-hosted server and the application that is registered there; both may be empty. */
interface Instance {
  host?: string
  applicationId?: string
}

type StartAnswer = MessageInitShape<typeof StartOAuthFlowResponseSchema>

/** Signs in to the providers, and renews their tokens. Nothing is stored unless the answer is a success. */
export function createOAuthFlows(
  needs: OAuthNeeds,
  openAccounts: () => Promise<StoredAccounts>,
  fetchFn: typeof fetch,
) {
  const { config } = needs
  // Shared by `start` and `complete`, as it holds the pending verifiers. They live in memory, so a
  // restart between the two steps ends a PKCE sign-in.
  const codeGrant = new CodeGrant()

  /** Undefined when no application is known for the provider. */
  function serverFor(family: ProviderFamily, { host, applicationId }: Instance): AuthorizationServer | undefined {
    const provider = OAUTH_PROVIDERS[family]
    // An application id for a self-hostable provider wins over the configured client and works
    // even without one. Such a client has no secret. For other providers the id is ignored.
    const client = canBeSelfHosted(provider) && applicationId ? { clientId: applicationId } : config.clients[family]
    return client && { provider, client, root: rootOf(provider, host), fetchFn }
  }

  async function start(request: StartOAuthFlowRequest): Promise<StartAnswer> {
    const family = familyOf(request.provider)
    if (!family) throw new Error(`OAuth flow not supported for provider: ${request.provider}`)
    const server = serverFor(family, request)
    if (!server) throw new Error(describeMissingSettings(family, config))
    const { provider } = server
    // Checking the local `provider` narrows its type but not that of `server`, hence `{ ...server,
    // provider }` in the calls.
    if (provider.grant === 'device') {
      return { flow: { case: provider.flow, value: await requestDeviceCode({ ...server, provider }) } }
    }
    // `complete` asks for this address again, and both must be equal, because OAuth requires the
    // exchange to repeat the redirect address of the authorization request.
    const redirectUri = await needs.redirectUriFor(family)
    const authorizationUrl = codeGrant.authorizationUrl({ ...server, provider }, redirectUri, needs.generateState())
    await needs.openExternal(authorizationUrl)
    return { flow: { case: provider.flow, value: { authorizationUrl } } }
  }

  async function complete(request: CompleteOAuthFlowRequest): Promise<Outcome> {
    const family = familyOf(request.provider)
    if (!family) return failure(`CompleteOAuthFlow is not implemented for provider: ${request.provider}`)
    // A project's own account has a key such as `github:repo:p1`; without one the provider's name
    // is the key.
    const key = request.credentialKey || request.provider
    const existing = (await openAccounts()).read(key)
    const server = serverFor(family, instanceOf(OAUTH_PROVIDERS[family], request, existing))
    if (!server) return failure(describeMissingSettings(family, config))
    const { provider, root, client } = server
    const tokens =
      provider.grant === 'device'
        ? await exchangeDeviceCode({ ...server, provider }, request.code)
        : await codeGrant.exchange({ ...server, provider }, await needs.redirectUriFor(family), request.code)
    if (typeof tokens === 'string') return failure(tokens)

    // Runs before anything is written, so a Jira account without a reachable site is not stored
    // although its tokens were issued.
    const site = family === 'jira' ? await findJiraSite(tokens.token, fetchFn) : {}
    if (typeof site === 'string') return failure(site)
    // `site` is spread last so that Jira's gateway address replaces the empty `baseUrl`. The
    // application id is stored only if it differs from the configured one: `ours` is kept, while
    // the configured client becomes an empty string and follows later changes of the setting.
    const credential = create(ProviderCredentialSchema, {
      ...tokens,
      authMethod: AuthMethod.OAUTH,
      baseUrl: canBeSelfHosted(provider) ? root : '',
      applicationId: client.clientId === config.clients[family]?.clientId ? '' : client.clientId,
      ...site,
    })
    // The provider has just issued the token, so it is kept even when the account's name cannot be read.
    const { success, message, username, accountId } = await testProviderConnection(family, credential, fetchFn)
    Object.assign(credential, { username, accountId })
    const accounts = await openAccounts()
    accounts.write(key, credential)

    const withName = family === 'jira' ? message : `Authenticated as ${username}`
    const withoutName =
      family === 'jira' || family === 'linear' ? 'OAuth tokens stored successfully' : 'OAuth token saved'
    return { success: true, message: success ? withName : withoutName, credential }
  }

  async function refresh(key: string): Promise<Outcome> {
    const family = familyOf(key)
    if (!family) return failure(`RefreshOAuthToken is not implemented for provider: ${key}`)
    const expired = (await openAccounts()).read(key)
    const server = serverFor(family, { host: expired?.baseUrl, applicationId: expired?.applicationId })
    if (!server) return failure(describeMissingSettings(family, config))
    // Accounts with a typed token end here. The expiry is not checked, so a call with a refresh
    // token always asks for new tokens.
    if (!expired?.refreshToken) {
      return failure(
        family === 'github' ? 'No refresh token found — re-authenticate with OAuth' : 'No refresh token available',
      )
    }
    const tokens = await exchangeRefreshToken(server, expired.refreshToken)
    if (typeof tokens === 'string') return failure(tokens)

    // During the request the user may have disconnected the account, or connected another one.
    const accounts = await openAccounts()
    const current = accounts.read(key)
    if (!current) return failure('The account was disconnected')
    // The refresh token serves as the account's identity. If it changed meanwhile, the stored
    // account is newer, so it is returned as it is and the fresh tokens are dropped. Otherwise the
    // new tokens are laid over the current entry, which keeps the name, the server and any field
    // that the answer lacks.
    const isSameAccount = current.refreshToken === expired.refreshToken
    const credential = isSameAccount ? { ...current, ...tokens } : current
    if (isSameAccount) accounts.write(key, credential)
    return { success: true, message: 'Token refreshed successfully', credential }
  }

  return { start, complete, refresh }
}

function canBeSelfHosted(provider: OAuthProvider): boolean {
  return provider.grant === 'device' && provider.canBeSelfHosted === true
}

function rootOf(provider: OAuthProvider, host = ''): string {
  const name = canBeSelfHosted(provider) ? host.replace(/^(https?:\/\/)+/i, '').replace(/\/+$/, '') : ''
  return name === '' || name === hostOf(provider.publicServer()) ? provider.publicServer() : `https://${name}`
}

/** The existing account fills in what the request leaves out, but its application is valid on its own server only. */
function instanceOf(provider: OAuthProvider, request: Instance, existing: ProviderCredential | undefined): Instance {
  const host = request.host || existing?.baseUrl
  const isSameServer = rootOf(provider, host) === rootOf(provider, existing?.baseUrl)
  return { host, applicationId: request.applicationId || (isSameServer ? existing?.applicationId : '') }
}

function describeMissingSettings(family: ProviderFamily, { envPath }: OAuthConfig): string {
  // A second entry means that the provider needs a secret too. Jira's message therefore names both
  // settings, and GitHub's just the client id.
  const settings = OAUTH_SETTINGS[family]
  const missing = settings.length > 1 ? 'client ID and secret' : 'client ID'
  // The windows have no field for a Linear token.
  const alternative = family === 'linear' ? '' : ' A token works without it.'
  return (
    `${OAUTH_PROVIDERS[family].name} OAuth is not configured — missing ${missing}. ` +
    `Set ${settings.join(' and ')} in ${envPath} and restart Ivra.${alternative}`
  )
}

function failure(message: string): Outcome {
  return { success: false, message }
}
