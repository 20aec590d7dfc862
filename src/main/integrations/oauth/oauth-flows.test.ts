import { randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { callsOf, ServiceRegistry } from '@main/core/calls/service-registry'
import { errorMessageOf } from '@shared/error-message'
import { AuthMethod, CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { expect, it } from 'vitest'
import { startService } from '../../../../test/builders/http-server'
import { withoutKeyStore } from '../../../../test/builders/key-store'
import { OAUTH_ENV, startOAuthServer } from '../../../../test/builders/oauth-stand-in'
import { replacePublicHosts } from '../../../../test/builders/public-hosts'
import { Reply } from '../../../../test/builders/stand-in'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { registerCredentialService } from '../credentials/credential-service'
import { serviceFetch } from '../http/service-fetch'
import { loadOAuthConfig } from './oauth-config'

/**
 * The order matters: the first three use the device grant, and a test below picks them with
 * `slice(0, 3)`.
 */
const PROVIDERS = ['github', 'gitlab', 'azure-devops', 'jira', 'bitbucket-cloud', 'linear']

/**
 * `isPackaged` is true so that the settings are read from the temporary folder; otherwise the path
 * would lead to the developer's home folder.
 */
function configOf(file: string, env = {}) {
  const dataDir = temporaryFolder()
  writeFileSync(join(dataDir, '.env'), file)
  return loadOAuthConfig({ env, dataDir, isPackaged: true })
}

async function setUp(file = OAUTH_ENV) {
  const server = await startOAuthServer()
  replacePublicHosts(server.hosts)
  const registry = new ServiceRegistry()
  const opened: string[] = []
  registerCredentialService(registry, {
    credentialPath: join(temporaryFolder(), 'credentials.bin'),
    safeStorage: withoutKeyStore,
    isPackaged: true,
    onCredentialChange() {},
    testOtlp: () => Promise.reject(new Error('There is no metrics endpoint')),
    fetchFn: (url, init) => serviceFetch(String(url).replace(/^https:\/\/git\.example(\/api\/v3)?/, server.url), init),
    oauth: {
      config: configOf(file),
      // Gives 64 hex digits, the form of state that the code exchange can cut off for Jira, which
      // has no PKCE.
      generateState: () => randomBytes(32).toString('hex'),
      redirectUriFor: async (provider) => `ivra://auth/${provider}/callback`,
      openExternal: async (url) => void opened.push(url),
    },
  })
  const calls = callsOf(registry, CredentialService)

  /** Starts a sign-in, to which the user agrees; gives the code to complete it with. */
  async function agree(provider: string, instance = {}) {
    const { value } = (await calls.startOAuthFlow({ provider, ...instance })).flow
    if (value && 'deviceCode' in value) {
      server.decideDevices('granted')
      return value.deviceCode
    }
    // The redirect providers must have opened the same address in the browser that the answer
    // reports.
    expect(opened.at(-1)).toBe(value?.authorizationUrl)
    const { searchParams } = server.decideAuthorization(opened.at(-1) ?? '', 'granted')
    return `${searchParams.get('state')}:${searchParams.get('code')}`
  }
  return {
    server,
    calls,
    agree,
    signIn: async (provider: string, credentialKey = '') =>
      calls.completeOAuthFlow({ provider, credentialKey, code: await agree(provider) }),
    stored: async () => (await calls.getCredentials()).credentials?.providers ?? {},
  }
}

it.each(PROVIDERS)("signs in to %s for one project, and renews the project's tokens", async (provider) => {
  const { server, calls, signIn, stored } = await setUp()
  const key = `${provider}:repo:p1`
  const { success, message, credential } = await signIn(provider, key)
  expect([success, message]).toEqual([
    true,
    provider === 'jira' ? 'Authenticated as Ada (OAuth)' : 'Authenticated as ada',
  ])
  expect(credential).toMatchObject({ authMethod: AuthMethod.OAUTH, username: 'ada', applicationId: '' })
  // The limit is 3,000,000 ms, so the token has to be valid for more than 50 minutes from now.
  expect(Date.parse(credential?.tokenExpiry ?? '')).toBeGreaterThan(Date.now() + 3_000_000)
  // The project's key is the only entry; the sign-in must not create an account under the bare
  // provider name as well.
  expect(await stored()).toEqual({ [key]: credential })

  const rotated = (await calls.refreshOAuthToken({ provider: key })).credential
  expect(rotated?.refreshToken).not.toBe(credential?.refreshToken)
  // From here on a refresh brings no new refresh token. The stored one must then survive from the
  // first refresh, while the access token still becomes the latest that the server issued.
  server.settings.rotatesRefreshTokens = false
  await calls.refreshOAuthToken({ provider: key })
  expect((await stored())[key]).toMatchObject({
    token: [...server.tokens].at(-1),
    refreshToken: rotated?.refreshToken,
    username: 'ada',
    cloudId: provider === 'jira' ? 'cloud-1' : '',
  })
})

it.each(PROVIDERS.slice(0, 3))('tells a pending sign-in to %s from a refused one', async (provider) => {
  const { server, calls, stored } = await setUp()
  const { value } = (await calls.startOAuthFlow({ provider })).flow
  const poll = () => calls.completeOAuthFlow({ provider, code: value && 'deviceCode' in value ? value.deviceCode : '' })
  expect(await poll()).toMatchObject({ success: false, message: 'authorization_pending' })
  server.decideDevices('access_denied')
  // The same device code is polled again, so the answer changes only because of the user's
  // decision.
  expect(await poll()).toMatchObject({ success: false, message: 'access_denied' })
  expect(await stored()).toEqual({})
})

it("uses a self-hosted server's application there, and only there", async () => {
  const { server, calls, agree } = await setUp()
  const instance = { host: 'HTTPS://git.example/', applicationId: 'ours' }
  const code = await agree('github', instance)
  const { credential } = await calls.completeOAuthFlow({ provider: 'github', code, ...instance })
  expect(credential).toMatchObject({ baseUrl: 'https://git.example', applicationId: 'ours', username: 'ada' })
  // The request names neither a host nor an application, so `ours` can only come from the stored
  // account.
  await calls.refreshOAuthToken({ provider: 'github' })
  expect(server.grants('refresh_token')).toMatchObject([{ client_id: 'ours' }])

  // The stored account still belongs to `git.example`, but this request names another server, so
  // `ours` must not be carried over and the configured client `github` is used.
  await calls.completeOAuthFlow({ provider: 'github', code: await agree('github'), host: server.url })
  expect(server.grants('device_code')).toMatchObject([{ client_id: 'ours' }, { client_id: 'github' }])
})

it('exchanges a PKCE code once, and only with the state of its sign-in', async () => {
  const { server, calls, agree } = await setUp()
  const code = await agree('linear')
  const messageFor = async (code: string) => (await calls.completeOAuthFlow({ provider: 'linear', code })).message
  expect(await messageFor('bare')).toBe('Invalid code format — expected state:code for Linear PKCE flow')
  // The state stands first in the code, so the added `x` makes it unknown. The true state's
  // verifier stays pending, which lets the next call succeed.
  expect(await messageFor(`x${code}`)).toContain('No pending PKCE verifier')
  expect(await messageFor(code)).toBe('Authenticated as ada')
  expect(await messageFor(code)).toContain('No pending PKCE verifier')
  // The three rejected attempts are turned down before any request, so the server sees a single
  // exchange.
  expect(server.grants('authorization_code')).toHaveLength(1)
})

it('stores no Jira account without a site', async () => {
  const { server, signIn, stored } = await setUp()
  server.settings.sites = []
  expect(await signIn('jira')).toMatchObject({
    success: false,
    message: 'No accessible Jira sites found for this account',
  })
  expect(await stored()).toEqual({})
})

it.each(PROVIDERS)('reports failures of %s without a secret, and keeps the stored account', async (provider) => {
  const { server, calls, agree, signIn, stored } = await setUp()
  const elsewhere = await startService({})
  await signIn(provider)
  const before = await stored()
  // The first reply echoes the request's body, which tests that quoted answers do not reveal what
  // was sent. The others are an empty error, a web page, a form instead of JSON, an answer without
  // a token, and a redirect to another server.
  const failures = [
    (sent: string) => new Reply(401, `Refused: ${sent}`),
    () => new Reply(500, {}),
    () => new Reply(200, '<html><title>Proxy</title></html>'),
    () => new Reply(200, 'access_token=confidential-in-another-format'),
    () => new Reply(200, {}),
    () => new Reply(307, '', { Location: `${elsewhere.url}/token` }),
  ]
  for (const fail of failures) {
    server.intercept()
    const code = await agree(provider)
    // The failure is set up only after `agree`, because a device sign-in already needs a working
    // server to get its code.
    server.intercept(({ bytes }) => fail(`${bytes}`))
    // Both calls start before the first is awaited. `settled` handles their rejections at once, so
    // the second cannot become an unhandled rejection while the loop waits for the first.
    for (const call of [calls.completeOAuthFlow({ provider, code }), calls.refreshOAuthToken({ provider })].map(
      settled,
    )) {
      const { success, message } = await call
      expect(success).toBe(false)
      expect(message).toMatch(/failed|No access token|something else/)
      expect(message).not.toContain('confidential')
    }
  }
  expect(await stored()).toEqual(before)
  // The redirect must not be followed, since that would hand the token request to a different
  // server.
  expect(elsewhere.requests).toEqual([])
})

it('asks for a new sign-in when the refresh token is refused, but not during an outage', async () => {
  const { server, calls, signIn } = await setUp()
  await signIn('gitlab')
  // `invalid_grant` means that the refresh token itself is no longer accepted, so only a new
  // sign-in helps. The 503 below says nothing about the token.
  server.intercept(() => new Reply(400, { error: 'invalid_grant' }))
  expect((await calls.refreshOAuthToken({ provider: 'gitlab' })).message).toContain('Sign in to GitLab again')
  server.intercept(() => new Reply(503))
  expect((await calls.refreshOAuthToken({ provider: 'gitlab' })).message).not.toContain('Sign in')
})

/**
 * Brings rejected calls into the same shape as calls that answer with a failure, so one set of
 * checks covers both.
 */
const settled = (call: Promise<{ success: boolean; message: string }>) =>
  call.catch((error) => ({ success: false, message: errorMessageOf(error) }))

it.each([{ replacement: undefined }, { replacement: { token: 'typed' } }])(
  'does not bring back an account that became $replacement during its refresh',
  async ({ replacement }) => {
    const { server, calls, signIn, stored } = await setUp()
    await signIn('gitlab')
    // The handler runs while the refresh request is under way, after the old account was read and
    // before anything is written. That is the moment in which a careless write would restore the
    // deleted account.
    server.intercept(async () => {
      await calls.deleteCredential({ provider: 'gitlab' })
      await calls.setCredential({ provider: 'gitlab', credential: replacement })
    })
    await calls.refreshOAuthToken({ provider: 'gitlab' })
    expect((await stored()).gitlab?.token).toBe(replacement?.token)
  },
)

it('names the setting that a sign-in lacks, while the other providers work', async () => {
  // The file holds the Linear setting alone, so GitHub has no client although its provider is
  // known.
  const { calls, signIn } = await setUp('VITE_LINEAR_CLIENT_ID=linear')
  await expect(calls.startOAuthFlow({ provider: 'github' })).rejects.toThrow(
    /Set VITE_GITHUB_CLIENT_ID in .+\.env and restart Ivra\. A token works without it\./,
  )
  expect((await signIn('linear')).success).toBe(true)
})

it('prefers built-in client ids, and reads secrets from the file only', () => {
  // The comment, the blank line and `nonsense` yield no entries. Trimming removes the leading
  // space and the `\r`, and the split at the first `=` keeps `a=b` whole once its quotes are gone.
  const file = `# VITE_LINEAR_CLIENT_ID=no\n\nnonsense\r\n VITE_GITLAB_CLIENT_ID = "a=b"\r\nVITE_GITHUB_CLIENT_ID=file`
  const builtIn = {
    VITE_GITHUB_CLIENT_ID: 'built',
    VITE_GITLAB_CLIENT_ID: '',
    VITE_JIRA_CLIENT_ID: 'jira',
    VITE_JIRA_CLIENT_SECRET: 'built',
  }
  // GitHub's built-in id wins, and GitLab's empty one falls back to the file. Jira is missing
  // because its secret is only built in. `toEqual` ignores the undefined `clientSecret` of the
  // other two.
  expect(configOf(file, builtIn).clients).toEqual({ github: { clientId: 'built' }, gitlab: { clientId: 'a=b' } })
})
