import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { CredentialsSchema } from '@shared/schema/havrindel/v1/credential_pb'
import { describe, expect, it } from 'vitest'
import { createRepository } from '../../../../test/builders/repository'
import { useSshConfig } from '../../../../test/builders/ssh-config'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { parseRemote } from './parse-remote'
import { readRemoteUrls } from './remote-url'
import { resolveRemoteCredential } from './resolve-remote-credential'
import { withRealHosts } from './ssh-host'

it('reads the remotes of a repository without the logins in them', async () => {
  const repository = await createRepository()
  repository.git('remote', 'add', 'origin', 'https://me:token@github.com/a/b.git')
  repository.git('remote', 'add', 'same', 'https://github.com/a/b.git')
  repository.git('remote', 'add', 'upstream', 'git@github.com:up/b.git')

  expect(await readRemoteUrls(repository.path)).toEqual(['https://github.com/a/b.git', 'git@github.com:up/b.git'])
  repository.git('remote', 'set-url', 'upstream', 'git@github.com:up/c.git')
  expect(await readRemoteUrls(repository.path)).toContain('git@github.com:up/c.git')
  expect(await readRemoteUrls(temporaryFolder())).toEqual([])
})

it("adds the host behind an alias in the user's SSH configuration", async () => {
  useSshConfig('Host github.com-work\n  HostName ssh.github.com\n  Port 443\n')
  const alias = 'git@github.com-work:a/b.git'
  expect(await withRealHosts([alias])).toEqual([alias, 'git@github.com:a/b.git'])
  const otherPort = 'ssh://git@ssh.github.com:443/a/b.git'
  expect(await withRealHosts([otherPort])).toEqual([otherPort, 'ssh://git@github.com:443/a/b.git'])
  const others = ['https://github.com/a/b', '/srv/git/b.git', 'C:\\git\\b', 'git@-oProxyCommand=x:a/b']
  expect(await withRealHosts(others)).toEqual(others)
})

describe('a remote', () => {
  const configured = { github: 'https://ghe.example.com:8443/', gitlab: 'https://git.example.com/gitlab' }

  it.each([
    ['https://github.com/a/b.git', 'github', 'a', 'b'],
    [' https://me:token@github.com/a/b/ ', 'github', 'a', 'b'],
    ['git@github.com:vercel/next.js.git', 'github', 'vercel', 'next.js'],
    ['ssh://git@github.com/a/b', 'github', 'a', 'b'],
    ['https://GitHub.com/A/b', 'github', 'A', 'b'],
    ['git@gitlab.com:group/sub/b.git', 'gitlab', 'group/sub', 'b'],
    ['git@ghe.example.com:a/b.git', 'github', 'a', 'b'],
    ['ssh://git@ghe.example.com:2222/a/b.git', 'github', 'a', 'b'],
    ['https://git.example.com/gitlab/group/b', 'gitlab', 'group', 'b'],
    ['git@git.example.com:group/b.git', 'gitlab', 'group', 'b'],
    ['git@bitbucket.org:a/b.git', 'bitbucket-cloud', 'a', 'b'],
    ['https://org@dev.azure.com/org/My%20Project/_git/b', 'azure-devops', 'org/My%20Project', 'b'],
    ['git@ssh.dev.azure.com:v3/org/project/b', 'azure-devops', 'org/project', 'b'],
    ['https://org.visualstudio.com/project/_git/b', 'azure-devops', 'org/project', 'b'],
    ['org@vs-ssh.visualstudio.com:v3/org/project/b', 'azure-devops', 'org/project', 'b'],
  ])('at %s belongs to %s', (url, provider, owner, repo) => {
    expect(parseRemote(url, configured)).toMatchObject({ provider, owner, repo })
  })

  it.each([
    'https://notgithub.com/a/b',
    'https://evil.org/github.com/a/b',
    'https://github.com.evil.org/a/b',
    'https://github.com/a',
    'https://github.com/a/b/c',
    'https://git.example.com/a/b',
    'https://github.com:8443/a/b',
    '/srv/git/b.git',
    'C:\\git\\b',
  ])('at %s belongs to none', (url) => {
    expect(parseRemote(url, configured)).toBeUndefined()
  })
})

describe('the account for a remote', () => {
  const match = (
    urls: string[],
    providers: MessageInitShape<typeof CredentialsSchema>['providers'],
    project?: string,
  ) => resolveRemoteCredential(urls, create(CredentialsSchema, { providers }).providers, project)
  const own = { token: 't', baseUrl: 'https://git.example.com' }

  it('is that of its server', () => {
    const remoteUrl = 'git@git.example.com:group/sub/b.git'
    expect(match(['https://github.com/a/b', remoteUrl], { jira: own, 'gitlab:repo:other': own, gitlab: own })).toEqual({
      provider: 'gitlab',
      host: 'git.example.com',
      projectPath: 'group/sub/b',
      credentialKey: 'gitlab',
      remoteUrl,
    })
    expect(match([remoteUrl], { github: { token: 't' }, gitlab: { token: 't' } })).toBeUndefined()
    expect(match(['https://github.com/a/b'], { github: own, gitlab: own })).toBeUndefined()
  })

  it('is that of the first remote, whichever account was connected first', () => {
    const urls = ['git@gitlab.com:a/b.git', 'https://github.com/a/mirror']
    expect(match(urls, { github: {}, gitlab: {} })?.credentialKey).toBe('gitlab')
  })

  it("is the project's own before the shared one, and never another project's", () => {
    const urls = ['https://github.com/a/b']
    const providers = { github: {}, 'github:repo:w1': {}, 'github:repo:w2': {} }
    expect(match(urls, providers, 'w2')?.credentialKey).toBe('github:repo:w2')
    expect(match(urls, providers)?.credentialKey).toBe('github')
    expect(match(urls, { 'github:repo:w1': {} }, 'w2')).toBeUndefined()
  })
})
