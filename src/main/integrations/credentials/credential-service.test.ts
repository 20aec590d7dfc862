import { join } from 'node:path'
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { callsOf, ServiceRegistry } from '@main/core/calls/service-registry'
import {
  AuthMethod,
  CredentialService,
  DeleteCredentialRequestSchema,
  GetCredentialsRequestSchema,
  type ProviderCredentialSchema,
  SetCredentialRequestSchema,
  TestConnectionRequestSchema,
} from '@shared/schema/havrindel/v1/credential_pb'
import { describe, expect, it, vi } from 'vitest'
import { startService } from '../../../../test/builders/http-server'
import { createKeyStore, withoutKeyStore } from '../../../../test/builders/key-store'
import { withoutOAuth } from '../../../../test/builders/oauth-stand-in'
import { replacePublicHosts } from '../../../../test/builders/public-hosts'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { serviceFetch } from '../http/service-fetch'
import { registerCredentialService } from './credential-service'

type Credential = MessageInitShape<typeof ProviderCredentialSchema>

function startCredentialService(needs: Partial<Parameters<typeof registerCredentialService>[1]> = {}) {
  const registry = new ServiceRegistry()
  const onCredentialChange = vi.fn()
  registerCredentialService(registry, {
    credentialPath: join(temporaryFolder(), 'credentials.bin'),
    safeStorage: withoutKeyStore,
    isPackaged: true,
    oauth: withoutOAuth,
    fetchFn: serviceFetch,
    onCredentialChange,
    testOtlp: async (header) => ({ success: false, message: `Refused "${header}"` }),
    ...needs,
  })
  const calls = callsOf(registry, CredentialService)
  return {
    onCredentialChange,
    set: (provider: string, credential?: Credential) =>
      calls.setCredential(create(SetCredentialRequestSchema, { provider, credential })),
    remove: (provider: string) => calls.deleteCredential(create(DeleteCredentialRequestSchema, { provider })),
    test: async (provider: string) => {
      const { $typeName: _, ...result } = await calls.testConnection(create(TestConnectionRequestSchema, { provider }))
      return result
    },
    read: (request: MessageInitShape<typeof GetCredentialsRequestSchema> = {}) =>
      calls.getCredentials(create(GetCredentialsRequestSchema, request)),
    get: async () => (await calls.getCredentials(create(GetCredentialsRequestSchema))).credentials,
  }
}

describe('the accounts', () => {
  it('are stored under their keys, with addresses that can be used', async () => {
    const service = startCredentialService()
    await service.set('jira', { token: 'j', baseUrl: 'my.atlassian.net/jira/software/projects/SHOP/boards/1' })
    await service.set('jira:repo:w1', { token: 'j', baseUrl: 'http://jira.local/' })
    await service.set('gitlab:repo:w1', { token: 'g', baseUrl: 'https://http://git.example.com/' })
    await service.set('github', { token: 'h', baseUrl: 'https://ghe.example.com/' })
    await service.set('codex-api-key', { token: 'c' })
    await service.set('otlp', { token: 'Basic abc' })
    const removed = await service.remove('github')

    expect(await service.get()).toMatchObject({
      providers: {
        jira: { token: 'j', baseUrl: 'https://my.atlassian.net' },
        'jira:repo:w1': { baseUrl: 'http://jira.local' },
        'gitlab:repo:w1': { baseUrl: 'https://git.example.com' },
        'codex-api-key': { token: 'c' },
      },
      otlpAuthHeader: 'Basic abc',
    })
    expect(await service.get()).toEqual(removed.credentials)
    expect(removed.credentials?.providers.github).toBeUndefined()
    expect((await service.set('otlp')).credentials?.otlpAuthHeader).toBe('')
    expect(service.onCredentialChange).toHaveBeenCalledTimes(8)
  })
})

it('brings accounts back that were out of reach while others were connected', async () => {
  const credentialPath = join(temporaryFolder(), 'credentials.bin')
  const safeStorage = createKeyStore()
  const start = () => startCredentialService({ credentialPath, safeStorage })
  const first = start()
  await first.set('github', { token: 'g' })
  await first.set('jira', { token: 'old' })

  safeStorage.isLocked = true
  const second = start()
  expect(await second.read()).toMatchObject({ encryptionAvailable: false, unreadable: true })
  await second.set('jira', { token: 'new' })
  expect(await second.read()).toMatchObject({ unreadable: false, credentials: { providers: { jira: {} } } })

  safeStorage.isLocked = false
  expect(await second.read({ retryKeyStore: true })).toMatchObject({
    ...{ encryptionAvailable: true, unreadable: false },
    credentials: { providers: { github: { token: 'g' }, jira: { token: 'new' } } },
  })
  expect(second.onCredentialChange).toHaveBeenCalledTimes(2)

  await second.remove('github')
  expect(Object.keys((await start().get())?.providers ?? {})).toEqual(['jira'])
})

describe('the connection test', () => {
  const basic = `Basic ${Buffer.from('me@example.com:t').toString('base64')}`
  const query = '{"query":"{ viewer { id name email displayName } }"}'
  const oauth = AuthMethod.OAUTH

  it.each<{
    key: string
    credential?: Credential
    route: string
    answer: unknown
    authorization?: string
    body?: string
    result: { message: string; username: string; accountId?: string }
  }>([
    {
      key: 'github:repo:w1',
      route: 'GET /user',
      answer: { login: 'octo' },
      result: { message: 'Authenticated as octo', username: 'octo', accountId: 'octo' },
    },
    {
      key: 'github',
      credential: { baseUrl: 'SERVER/' },
      route: 'GET /api/v3/user',
      answer: { login: 'octo' },
      result: { message: 'Authenticated as octo', username: 'octo', accountId: 'octo' },
    },
    {
      key: 'jira',
      credential: { baseUrl: 'SERVER/', username: 'me@example.com' },
      route: 'GET /rest/api/3/myself',
      answer: { displayName: 'Me', accountId: 'a1' },
      authorization: basic,
      result: { message: 'Authenticated as Me', username: 'me@example.com', accountId: 'a1' },
    },
    {
      key: 'jira',
      credential: { authMethod: oauth, cloudId: 'c1' },
      route: 'GET /ex/jira/c1/rest/api/3/myself',
      answer: { displayName: 'Me', accountId: 'a1', emailAddress: 'me@example.com' },
      result: { message: 'Authenticated as Me (OAuth)', username: 'me@example.com', accountId: 'a1' },
    },
    {
      key: 'gitlab',
      route: 'GET /api/v4/user',
      answer: { name: 'Me', username: 'me' },
      result: { message: 'Authenticated as Me (me)', username: 'me' },
    },
    {
      key: 'bitbucket-cloud',
      route: 'GET /2.0/user',
      answer: { display_name: 'Me', username: 'me' },
      result: { message: 'Authenticated as Me', username: 'me' },
    },
    {
      key: 'azure-devops',
      route: 'GET /_apis/profile/profiles/me?api-version=7.1',
      answer: { displayName: 'Me', emailAddress: null },
      authorization: `Basic ${btoa(':t')}`,
      result: { message: 'Authenticated as Me', username: 'Me' },
    },
    {
      key: 'linear',
      route: 'POST /graphql',
      answer: { data: { viewer: { id: 'v1', name: 'M', displayName: 'me' } } },
      authorization: 't',
      body: query,
      result: { message: 'Authenticated as me', username: 'me', accountId: 'v1' },
    },
    {
      key: 'linear',
      credential: { authMethod: oauth },
      route: 'POST /graphql',
      answer: { data: { viewer: { id: 'v1', name: 'M', displayName: 'me' } } },
      body: query,
      result: { message: 'Authenticated as me', username: 'me', accountId: 'v1' },
    },
  ])(
    'asks $route for $key',
    async ({ key, credential, route, answer, authorization = 'Bearer t', body = '', result }) => {
      const server = await startService({ [route]: answer })
      const { url } = server
      replacePublicHosts({
        githubApi: url,
        gitlab: url,
        bitbucketApi: url,
        azureDevOpsProfile: url,
        atlassianApi: url,
        linearApi: url,
      })
      const service = startCredentialService()
      const baseUrl = credential?.baseUrl?.replace('SERVER', url)
      await service.set(key, { token: 't', ...credential, ...(baseUrl && { baseUrl }) })

      expect(await service.test(key)).toEqual({ success: true, accountId: '', ...result })
      expect(server.requests).toMatchObject([{ route, body, headers: { authorization } }])
      const { message: _, ...account } = result
      expect((await service.get())?.providers[key]).toMatchObject({ token: 't', ...account })
    },
  )

  it('tells what is wrong, and leaves the account as it was', async () => {
    const server = await startService({ 'GET /user': 401, 'POST /graphql': { data: {} } })
    replacePublicHosts({ githubApi: server.url, gitlab: 'http://127.0.0.1:2', linearApi: server.url })
    const service = startCredentialService()
    const messageFor = async (key: string, credential?: Credential) => {
      if (credential) await service.set(key, { token: 't', ...credential })
      const { message, ...rest } = await service.test(key)
      expect(rest).toEqual({ success: false, username: '', accountId: '' })
      return message
    }

    expect(await messageFor('github', { username: 'before' })).toBe('GitHub API returned 401')
    expect((await service.get())?.providers.github?.username).toBe('before')
    expect(await messageFor('gitlab', {})).toMatch(/^Connection failed: .*ECONNREFUSED/)
    expect(await messageFor('gitlab', { token: 'zero-width\u200bspace' })).toMatch(/^The token contains a character/)
    expect(await messageFor('linear', {})).toBe('Linear API returned no viewer data')
    expect(await messageFor('jira', {})).toBe('Jira site URL is required')
    expect(await messageFor('jira', { baseUrl: 'x' })).toBe('Email address is required')
    expect(await messageFor('jira', { authMethod: oauth })).toBe('Jira cloud ID is missing')
    expect(await messageFor('codex-api-key', {})).toBe('Unsupported provider: codex-api-key')
    expect(await messageFor('slack', {})).toBe('Unsupported provider: slack')
    expect(await messageFor('otlp', {})).toBe('Refused "t"')
    expect(await messageFor('bitbucket-cloud')).toBe('No credential found for provider: bitbucket-cloud')
  })

  it('never names an account that was replaced in the meantime, nor undoes other changes', async () => {
    let duringTest = async () => {}
    const fetchFn = async () => {
      await duringTest()
      return Response.json({ login: 'octo' })
    }
    const service = startCredentialService({ fetchFn })
    await service.set('github', { token: 'old' })

    duringTest = async () => void (await service.set('linear', { token: 'new' }))
    await service.test('github')
    expect(await service.get()).toMatchObject({ providers: { github: { username: 'octo' }, linear: { token: 'new' } } })

    duringTest = async () => void (await service.set('github', { token: 'other', username: 'cat' }))
    await service.test('github')
    expect(await service.get()).toMatchObject({ providers: { github: { token: 'other', username: 'cat' } } })
  })
})
