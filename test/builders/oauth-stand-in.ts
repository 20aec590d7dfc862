import { createHash } from 'node:crypto'
import type { OAuthNeeds } from '@main/integrations/oauth/oauth-flows'
import { Reply, type StandInRequest, startStandIn } from './stand-in'

/** For tests that never sign in. */
export const withoutOAuth: OAuthNeeds = {
  config: { clients: {}, envPath: '.env' },
  generateState: () => '',
  redirectUriFor: async () => '',
  openExternal: async () => {},
}

/** A `.env` file with an application for every provider. Each client id is the provider's name. */
export const OAUTH_ENV = `
VITE_GITHUB_CLIENT_ID=github
VITE_GITLAB_CLIENT_ID=gitlab
VITE_AZURE_DEVOPS_CLIENT_ID=azure-devops
VITE_JIRA_CLIENT_ID=jira
VITE_JIRA_CLIENT_SECRET=confidential-jira
VITE_BITBUCKET_CLOUD_CLIENT_ID=bitbucket-cloud
VITE_BITBUCKET_CLOUD_CLIENT_SECRET=confidential-bitbucket
VITE_LINEAR_CLIENT_ID=linear
`

type Fields = Record<string, string>

/**
 * The authorization servers of all six providers, with the user "ada". Every code and token that it issues begins with
 * "confidential-". Access tokens are added to `tokens`, which may be the set of another stand-in.
 */
export async function startOAuthServer(tokens = new Set<string>()) {
  const standIn = await startStandIn({ contracts: [] })
  const { url } = standIn
  /** Device codes, with what the user has decided. */
  const devices = new Map<string, 'authorization_pending' | 'access_denied' | 'granted'>()
  /** Authorization codes, with the query that they were issued for. */
  const codes = new Map<string, Fields>()
  const refreshTokens = new Set<string>()
  const settings = { rotatesRefreshTokens: true, sites: [{ id: 'cloud-1' }] }
  let count = 0
  const newSecret = (kind: string) => `confidential-${kind}-${++count}`

  function issue(hasRefreshToken = true) {
    const [access_token, refresh_token] = [newSecret('access'), newSecret('refresh')]
    tokens.add(access_token)
    refreshTokens.add(refresh_token)
    return { access_token, expires_in: 3600, ...(hasRefreshToken && { refresh_token }) }
  }

  function deviceCode(request: StandInRequest) {
    if (!fieldsOf(request).scope) return new Reply(400, { error: 'invalid_scope' })
    const device_code = newSecret('device')
    devices.set(device_code, 'authorization_pending')
    return { device_code, user_code: `WDJB-${1000 + count}`, verification_uri: `${url}/device`, interval: 1 }
  }

  function token(request: StandInRequest) {
    const fields = fieldsOf(request)
    const { client_id: client, grant_type: grant, code = '', device_code = '', refresh_token = '' } = fields
    const refuse = (error: string) => new Reply(request.path.startsWith('/login/') ? 200 : 400, { error })
    const basic = `Basic ${btoa('bitbucket-cloud:confidential-bitbucket')}`
    if (client === 'jira' && fields.client_secret !== 'confidential-jira') return refuse('invalid_client')
    if (client === 'bitbucket-cloud' && request.headers.authorization !== basic) return refuse('invalid_client')

    if (grant === 'refresh_token') {
      if (!refreshTokens.has(refresh_token)) return refuse('invalid_grant')
      if (settings.rotatesRefreshTokens) refreshTokens.delete(refresh_token)
      return issue(settings.rotatesRefreshTokens)
    }
    if (grant === 'urn:ietf:params:oauth:grant-type:device_code') {
      const decision = devices.get(device_code) ?? 'expired_token'
      return decision === 'granted' ? issue() : refuse(decision)
    }
    const asked = codes.get(code)
    codes.delete(code)
    const challenge = fields.code_verifier && createHash('sha256').update(fields.code_verifier).digest('base64url')
    const isSameRequest = asked && asked.redirect_uri === fields.redirect_uri && asked.code_challenge === challenge
    return grant === 'authorization_code' && isSameRequest ? issue() : refuse('invalid_grant')
  }

  const signedIn = (answer: () => unknown) => (request: StandInRequest) =>
    tokens.has(request.headers.authorization?.replace('Bearer ', '') ?? '') ? answer() : new Reply(401, {})
  const user = signedIn(() => ({
    ...{ login: 'ada', username: 'ada', name: 'Ada', displayName: 'Ada', emailAddress: 'ada', accountId: 'a-1' },
    data: { viewer: { id: 'a-1', displayName: 'ada' } },
  }))

  standIn.addRoutes({
    'POST /login/device/code': deviceCode,
    'POST /oauth/authorize_device': deviceCode,
    'POST /common/oauth2/v2.0/devicecode': deviceCode,
    'POST /login/oauth/access_token': token,
    'POST /oauth/token': token,
    'POST /common/oauth2/v2.0/token': token,
    'POST /site/oauth2/access_token': token,
    'GET /oauth/token/accessible-resources': signedIn(() => settings.sites),
    'GET /user': user,
    'GET /api/v4/user': user,
    'GET /2.0/user': user,
    'GET /_apis/profile/profiles/me': user,
    'GET /ex/jira/cloud-1/rest/api/3/myself': user,
    'POST /graphql': user,
  })

  return {
    ...standIn,
    tokens,
    settings,
    /** For `replacePublicHosts`. */
    hosts: {
      ...{ githubWeb: url, githubApi: url, gitlab: url, microsoftIdentity: url, azureDevOpsProfile: url },
      ...{ atlassianAuthorization: url, atlassianApi: url, bitbucketWeb: url, bitbucketApi: url },
      ...{ linearWeb: url, linearApi: url },
    },
    /** The fields of every request with this grant type. */
    grants: (type: string) => standIn.requests.map(fieldsOf).filter(({ grant_type }) => grant_type?.endsWith(type)),
    /** The user answers every pending device code. */
    decideDevices(decision: 'granted' | 'access_denied') {
      for (const [code, state] of devices) if (state === 'authorization_pending') devices.set(code, decision)
    },
    /** The user answers an authorization page; gives the address that the browser is sent to. */
    decideAuthorization(authorizationUrl: string, decision: 'granted' | 'access_denied'): URL {
      const asked = Object.fromEntries(new URL(authorizationUrl).searchParams)
      const code = newSecret('code')
      codes.set(code, asked)
      const answer: Fields = decision === 'granted' ? { code } : { error: decision }
      return new URL(`${asked.redirect_uri}?${new URLSearchParams({ ...answer, state: asked.state ?? '' })}`)
    },
  }
}

function fieldsOf({ json, bytes }: StandInRequest): Fields {
  return json ?? Object.fromEntries(new URLSearchParams(`${bytes}`))
}
