import { ApiClient } from '../http/api-client'
import { describeBody } from '../http/api-error'
import type { OAuthClient } from './oauth-config'
import type { OAuthProvider } from './oauth-providers'

/** One provider's authorization server, and the application that talks to it. */
export interface AuthorizationServer<Provider = OAuthProvider> {
  provider: Provider
  /** Its address, without a path. */
  root: string
  client: OAuthClient
  fetchFn: typeof fetch
}

export interface Tokens {
  token: string
  refreshToken: string
  tokenExpiry: string
}

interface ReplyFields {
  access_token?: string
  refresh_token?: string
  expires_in?: number | string
  error?: string
  error_description?: string
  device_code?: string
  user_code?: string
  verification_uri?: string
  interval?: number | string
  message?: string
}

interface OAuthReply {
  ok: boolean
  status: number
  /** Empty when a failure's body is not JSON. */
  fields: ReplyFields
  /** The body of a failure, shortened and without the secrets of the request. */
  failureText: string
}

const SECRET_FIELDS = ['code', 'device_code', 'code_verifier', 'refresh_token']

/** Posts `fields` in the name of the application. Throws when no answer comes, or a successful one is not JSON. */
export async function postOAuthRequest(
  { provider, root, client: { clientId, clientSecret }, fetchFn }: AuthorizationServer,
  path: string,
  fields: Record<string, string>,
): Promise<OAuthReply> {
  const headers: Record<string, string> = { Accept: 'application/json' }
  const body: Record<string, string> = { client_id: clientId, ...fields }
  if (provider.usesBasicAuth) {
    headers.Authorization = `Basic ${Buffer.from(`${clientId}:${clientSecret}`).toString('base64')}`
  } else if (clientSecret) {
    body.client_secret = clientSecret
  }
  const secrets = [clientSecret ?? '', ...SECRET_FIELDS.map((name) => fields[name] ?? '')]
  const api = new ApiClient({ name: provider.name, root, headers, secrets, fetchFn })
  const content = provider.sendsJson ? { json: body } : { body: new URLSearchParams(body) }
  const answer = await api.send(path, { method: 'POST', ...content })

  const { status } = answer
  const ok = status >= 200 && status < 300
  const reply = parseFields(answer.body)
  // The body is not quoted: a successful answer in another format holds the tokens.
  if (ok && !reply) {
    throw new Error(
      `${provider.name} sent something else than the expected data — ` +
        'Check the server address of the account, and whether a proxy wants you to sign in.',
    )
  }
  if (reply?.error_description) reply.error_description = api.redact(String(reply.error_description))
  const failureText = ok ? '' : describeBody({ ...answer, body: api.redact(answer.body) })
  return { ok, status, fields: reply ?? {}, failureText }
}

/** Undefined when the reply holds no access token. */
export function tokensOf({ access_token, refresh_token = '', expires_in }: ReplyFields): Tokens | undefined {
  if (!access_token) return undefined
  const seconds = Number(expires_in)
  const tokenExpiry = seconds > 0 ? new Date(Date.now() + seconds * 1000).toISOString() : ''
  return { token: access_token, refreshToken: refresh_token || '', tokenExpiry }
}

function parseFields(text: string): ReplyFields | undefined {
  try {
    const value = JSON.parse(text)
    return typeof value === 'object' && value !== null ? value : undefined
  } catch {
    return undefined
  }
}
