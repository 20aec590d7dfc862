import { execFileSync } from 'node:child_process'
import { existsSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { findOnPath, readCodexLogin, resolveBinary } from '@main/agents'
import { callsOf, registerService, ServiceRegistry } from '@main/core/calls/service-registry'
import {
  CredentialService,
  type CredentialsSchema,
  GetCredentialsResponseSchema,
} from '@shared/schema/havrindel/v1/credential_pb'
import {
  CheckReadinessRequestSchema,
  CloneRepositoryRequestSchema,
  DetectRemoteRequestSchema,
  ListGitHubReposRequestSchema,
  ReadinessService,
} from '@shared/schema/havrindel/v1/readiness_pb'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { startGitServer } from '../../../../test/builders/git-server'
import { startService } from '../../../../test/builders/http-server'
import { replacePublicHosts } from '../../../../test/builders/public-hosts'
import { createRepository } from '../../../../test/builders/repository'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { registerReadinessService } from './readiness-service'

type Accounts = MessageInitShape<typeof CredentialsSchema>['providers']

/** A machine whose PATH is one folder. */
function startReadiness(accounts?: Accounts, folder = temporaryFolder()) {
  const registry = new ServiceRegistry()
  if (accounts) {
    registerService(registry, CredentialService, {
      getCredentials: async () => create(GetCredentialsResponseSchema, { credentials: { providers: accounts } }),
    })
  }
  const machine = { platform: process.platform, env: { PATH: folder } }
  registerReadinessService(registry, {
    programs: {
      resolveBinary: (name) => resolveBinary(name, machine),
      findOnPath: (name) => findOnPath(name, machine),
      readCodexLogin,
    },
  })
  const calls = callsOf(registry, ReadinessService)
  return {
    check: async () => (await calls.checkReadiness(create(CheckReadinessRequestSchema))).result,
    detect: (directoryPath: string) => calls.detectRemote(create(DetectRemoteRequestSchema, { directoryPath })),
    list: async () => (await calls.listGitHubRepos(create(ListGitHubReposRequestSchema))).repos,
    clone: (cloneUrl: string, destinationPath: string) =>
      calls.cloneRepository(create(CloneRepositoryRequestSchema, { cloneUrl, destinationPath })),
  }
}

function useGitSettings(files: Record<string, string>): void {
  const folder = temporaryFolder()
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text)
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, 'config'))
  onTestFinished(() => void vi.unstubAllEnvs())
}

describe.skipIf(process.platform === 'win32')('the readiness check', () => {
  it('reports the installed programs and the connected accounts', async () => {
    const folder = temporaryFolder()
    symlinkSync(execFileSync('which', ['git'], { encoding: 'utf8' }).trim(), join(folder, 'git'))
    writeFileSync(join(folder, 'claude'), '', { mode: 0o755 })
    writeFileSync(join(folder, 'codex'), '#!/bin/sh\necho Logged in using ChatGPT >&2', { mode: 0o755 })
    useGitSettings({ config: '[user]\nemail = " "\n[include]\npath = me', me: '[user]\nname = Me' })
    const accounts = {
      github: { token: 't', username: 'octo' },
      gitlab: { username: 'me' },
      'jira:repo:w1': { token: 't', username: 'me' },
    }

    expect(await startReadiness(accounts, folder).check()).toMatchObject({
      claudeCode: { installed: true, path: join(folder, 'claude') },
      openCode: { installed: false, path: '' },
      codex: { installed: true, path: join(folder, 'codex'), authMode: 'chatgpt' },
      git: { installed: true, version: expect.stringMatching(/^\d+\.\d+/), hasUserName: true, hasUserEmail: false },
      github: { authenticated: true, username: 'octo' },
      gitlab: { authenticated: false, username: '' },
      jira: { authenticated: false, username: '' },
    })
  })

  it('answers on a bare machine, and without the stored accounts', async () => {
    const nothing = { installed: false, path: '' }
    const bare = { claudeCode: nothing, openCode: nothing, git: { installed: false, version: '' } }
    expect(await startReadiness().check()).toMatchObject({ ...bare, codex: { ...nothing, authMode: 'none' } })
    const withKey = startReadiness({ 'codex-api-key': { token: 't' } })
    expect(await withKey.check()).toMatchObject({ ...bare, codex: { ...nothing, authMode: 'apikey' } })
  })
})

describe('the remote of a project', () => {
  const denied = 'bitbucket-cloud API returned 403'

  it.each<{
    name: string
    remote?: string
    accounts: Accounts
    answer: object
    asked?: string
    authorization?: string
    status?: number
  }>([
    { name: 'none', accounts: {}, answer: { found: false, error: 'No git remotes found' } },
    {
      name: 'an unknown one',
      remote: 'https://example.com/a/b',
      accounts: { github: { token: 't' } },
      answer: { found: false, error: 'No recognized SCM remote found' },
    },
    {
      name: 'GitHub without an account',
      remote: 'git@github.com:a/b.git',
      accounts: {},
      answer: { found: true, owner: 'a', repo: 'b', branch: '', error: 'No github credential available' },
    },
    {
      name: 'GitHub with the account of another server',
      remote: 'https://github.com/a/b',
      accounts: { github: { token: 't', baseUrl: 'SERVER' } },
      answer: { found: true, accessible: false, error: 'No github credential available' },
    },
    {
      name: 'GitHub with the account of some project',
      remote: 'https://github.com/a/b',
      accounts: { github: { token: 't', baseUrl: 'SERVER' }, 'github:repo:w1': { token: 't' } },
      answer: { found: true, accessible: true, error: '', provider: 'github', branch: 'main' },
      asked: 'GET /repos/a/b',
    },
    {
      name: 'an own GitHub server',
      remote: 'SERVER/a/b.git',
      accounts: { github: { token: 't', baseUrl: 'SERVER' } },
      answer: { found: true, accessible: true, provider: 'github', owner: 'a', repo: 'b' },
      asked: 'GET /api/v3/repos/a/b',
    },
    {
      name: 'an own GitLab server',
      remote: 'SERVER/group/sub/b.git',
      accounts: { gitlab: { token: 't', baseUrl: 'SERVER/' } },
      answer: { found: true, accessible: true, provider: 'gitlab', owner: 'group/sub', repo: 'b' },
      asked: 'GET /api/v4/projects/group%2Fsub%2Fb',
    },
    {
      name: 'Bitbucket, which refuses',
      remote: 'git@bitbucket.org:a/b.git',
      accounts: { 'bitbucket-cloud': { token: 't' } },
      answer: { found: true, accessible: false, error: denied, branch: 'main' },
      asked: 'GET /2.0/repositories/a/b',
      status: 403,
    },
    {
      name: 'Azure DevOps',
      remote: 'git@ssh.dev.azure.com:v3/org/project/b',
      accounts: { 'azure-devops': { token: 't' } },
      answer: { found: true, accessible: true, owner: 'org/project', repo: 'b' },
      asked: 'GET /org/project/_apis/git/repositories/b?api-version=7.1',
      authorization: `Basic ${btoa(':t')}`,
    },
    {
      name: 'Azure DevOps, which answers an expired token with its sign-in page',
      remote: 'git@ssh.dev.azure.com:v3/org/project/b',
      accounts: { 'azure-devops': { token: 't' } },
      answer: { found: true, accessible: false, error: 'azure-devops API returned 401' },
      asked: 'GET /org/project/_apis/git/repositories/b?api-version=7.1',
      authorization: `Basic ${btoa(':t')}`,
      status: 203,
    },
  ])('is recognised: $name', async ({ remote, accounts = {}, answer, asked, authorization = 'Bearer t', status }) => {
    const server = await startService({ [asked ?? '']: status ?? {} })
    replacePublicHosts({ githubApi: server.url, bitbucketApi: server.url, azureDevOps: server.url })
    const here = (text: string) => text.replace('SERVER', server.url)
    const repository = await createRepository()
    if (remote) repository.git('remote', 'add', 'origin', here(remote))
    for (const account of Object.values(accounts)) if (account.baseUrl) account.baseUrl = here(account.baseUrl)

    expect(await startReadiness(accounts).detect(repository.path)).toMatchObject(answer)
    expect(server.requests).toMatchObject(asked ? [{ route: asked, headers: { authorization } }] : [])
  })
})

describe('the repositories on GitHub', () => {
  it('are listed for the account', async () => {
    const found = { name: 'b', full_name: 'a/b', description: null, clone_url: 'https://x/a/b.git', private: true }
    const route = '/user/repos?sort=updated&per_page=100'
    const server = await startService({ [`GET ${route}`]: [found], [`GET /api/v3${route}`]: 401 })
    replacePublicHosts({ githubApi: server.url })

    expect(await startReadiness({ github: { token: 't' } }).list()).toMatchObject([
      { name: 'b', fullName: 'a/b', description: '', cloneUrl: 'https://x/a/b.git', private: true },
    ])
    expect(await startReadiness({ github: { token: 't', baseUrl: server.url } }).list()).toEqual([])
    expect(server.requests).toHaveLength(2)
    expect(await startReadiness().list()).toEqual([])
    expect(server.requests).toHaveLength(2)
  })

  it('are cloned with the token, which no other server gets', async () => {
    useGitSettings({ config: '' })
    const repository = await createRepository()
    const [github, other] = [
      await startGitServer(repository.path, 'secret'),
      await startGitServer(repository.path, 'x'),
    ]
    replacePublicHosts({ githubWeb: github.url })
    const { clone } = startReadiness({ github: { token: 'secret' } })
    const destination = join(temporaryFolder(), 'clone')

    expect(await clone(`${github.url}/.git`, destination)).toMatchObject({
      success: true,
      path: destination,
      error: '',
    })
    expect(existsSync(join(destination, 'README.md'))).toBe(true)
    const failed = await clone(`${other.url}/.git`, `${destination}-2`)
    expect(failed).toMatchObject({ success: false, path: '', error: expect.stringContaining('Authentication failed') })
    expect(other.passwords.join()).not.toContain('secret')
    expect(await clone('--upload-pack=touch', `${destination}-3`)).toMatchObject({ success: false })
  })
})
