/*
 * Checks which account, tracker and source control a request gets, by opening them through a
 * project from `createTrackedProject` whose remote factories are replaced. The source control stub
 * answers with the token it was opened with, so an expected token or provider name shows which
 * account won. The Jira stub refuses tokens missing from `validTokens`, which drives the renewal
 * and second attempt. `beforeEach` sets up both shared variables again, and tests that need a
 * refresh, a failed refresh or a locked key store register their own `CredentialService` handlers
 * before opening anything.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { create } from '@bufbuild/protobuf'
import { registerService } from '@main/core/calls/service-registry'
import type { TrackerParams } from '@shared/issues'
import {
  AuthMethod,
  CredentialService,
  GetCredentialsResponseSchema,
  type ProviderCredential,
  RefreshOAuthTokenResponseSchema,
} from '@shared/schema/havrindel/v1/credential_pb'
import { beforeEach, describe, expect, it } from 'vitest'
import { useSshConfig } from '../../../../test/builders/ssh-config'
import { createTrackedProject } from '../../../../test/builders/tracked-project'
import type { SourceControlProvider } from '../contracts/source-control'
import { remoteProviders } from './remote-providers'

/** A source control whose answer names the account that it was opened with. */
const openSourceControl = ({ token }: ProviderCredential, params: TrackerParams) =>
  ({ providerName: params.scm_provider, getCredentialUsername: async () => token, params }) as SourceControlProvider & {
    params: TrackerParams
  }

type Project = Awaited<ReturnType<typeof createTrackedProject>>
/**
 * Assigned in `beforeEach`, so helpers must read it when they are called. The body of a `describe`
 * runs while tests are collected, when this is still undefined.
 */
let project: Project
/** The tokens that the Jira site still accepts. */
let validTokens: string[]

beforeEach(async () => {
  // The cast to `never` fits any parameter type, which lets one stub stand in for four factories
  // with different signatures.
  const open = openSourceControl as never
  const openJira = ({ token }: ProviderCredential) => ({
    async getComment(message: string) {
      // Throws the caller's own argument as the error text, so a test chooses the wording that
      // decides whether a renewal is tried.
      if (!validTokens.includes(token)) throw new Error(message)
      return token
    },
  })
  validTokens = []
  project = await createTrackedProject({
    remote: {
      trackers: { ...remoteProviders.trackers, jira: openJira as never },
      sourceControl: { github: open, gitlab: open, 'azure-devops': open, 'bitbucket-cloud': open },
    },
  })
})

async function addAccounts(accounts: Record<string, { token: string; baseUrl?: string }>) {
  for (const [provider, credential] of Object.entries(accounts)) {
    await project.credentials.setCredential({ provider, credential })
  }
}

it('gives every request a local tracker for its own label and directory', async () => {
  const { id, repository } = project
  const tab = await project.createTab('Agent', 'worker')
  const open = (params: TrackerParams) => project.openTracker({ provider: 'local', ...params })
  // The first request names just a tab, so `findPlace` takes the project from the tab and the
  // directory from its worktree. The second names the project and gets the project's directory.
  const [unlabelled, labelled] = [
    await open({ tab_id: tab.id }),
    await open({ repository_window_id: id, label: 'bots' }),
  ]

  // Both trackers serve the same project, so this issue would turn up in `labelled` too if the
  // label were ignored.
  await unlabelled.createIssue('Login', '', { status: 'Done' })
  expect(await unlabelled.getDoneItems?.(9, 0)).toHaveLength(1)
  expect(await labelled.getDoneItems?.(9, 0)).toEqual([])

  for (const [tracker, directory] of [
    [unlabelled, tab.worktreePath],
    [labelled, repository.path],
  ] as const) {
    const { url } = await tracker.uploadIssueAttachment(1, '', `${directory.length}.png`, 'image/png')
    expect(existsSync(join(directory, url))).toBe(true)
  }
})

describe('the account for a request', () => {
  // The project is filled in first, so `params` can override it. The result is the token of the
  // chosen account, or "local" for local pull requests.
  const tokenFor = async (params: TrackerParams) => {
    const { id } = project
    const sourceControl = await project.openSourceControl({ repository_window_id: id, ...params })
    return sourceControl.getCredentialUsername()
  }

  it("is the project's own before the shared one, and never one of another host", async () => {
    // `lookUp` tries this key before plain "gitlab". The account stored for project "other" has a
    // key that is not tried for this project.
    const own = `gitlab:repo:${project.id}`
    await addAccounts({
      gitlab: { token: 'public' },
      [own]: { token: 'company', baseUrl: 'git.example.com' },
      'github:repo:other': { token: 'other' },
    })
    expect(await tokenFor({ provider: 'gitlab' })).toBe('company')
    expect(await tokenFor({ provider: 'gitlab', scm_host: 'git.example.com' })).toBe('company')
    // `scm_provider` takes precedence over `provider`, so this does not open local pull requests.
    // The project's account is on git.example.com and is passed over, which leaves the shared one
    // on gitlab.com.
    expect(await tokenFor({ provider: 'local', scm_provider: 'gitlab', scm_host: 'gitlab.com' })).toBe('public')
    for (const params of [{ provider: 'gitlab', scm_host: 'evil.org' }, { provider: 'github' }] as const) {
      const missing = `No credentials configured for provider: ${params.provider}`
      await expect(tokenFor(params)).rejects.toThrow(missing)
    }
    // An account without a token does not count, so the search goes on from the project's key to
    // the shared one.
    await addAccounts({ [own]: { token: '' } })
    expect(await tokenFor({ provider: 'gitlab' })).toBe('public')
  })

  it('for source control is never that of the tracker', async () => {
    await addAccounts({ jira: { token: 'tracker' }, linear: { token: 'tracker' } })
    expect(await tokenFor({ provider: 'jira' })).toBe('local')
    // Linear has no pull requests, so the remote decides. A request that names a tracker does not
    // count as an agent's, and without local pull requests the missing GitHub account is reported
    // instead of falling back.
    project.repository.git('remote', 'add', 'origin', 'https://github.com/acme/shop')
    await expect(tokenFor({ provider: 'linear' })).rejects.toThrow('No credentials configured for provider: github')
  })

  it('is refreshed shortly before it expires, once for concurrent requests', async () => {
    let renewals = 0
    registerService(project.registry, CredentialService, {
      async refreshOAuthToken({ provider }) {
        const token = `renewed-${++renewals}`
        // The renewed credential must be stored as well as returned, because the second attempt
        // after a refusal reads the stored accounts again. An hour of validity keeps it clear of
        // the five-minute margin.
        const { credentials } = await project.credentials.setCredential({ provider, credential: signIn(token, 60) })
        return create(RefreshOAuthTokenResponseSchema, { success: true, credential: credentials?.providers[provider] })
      },
    })
    const store = (minutes: number) =>
      project.credentials.setCredential({ provider: 'github', credential: signIn('old', minutes) })

    // Six minutes lie outside the five-minute margin, so the old token is kept; four minutes lie
    // inside it and cause a refresh.
    await store(6)
    expect(await tokenFor({ provider: 'github' })).toBe('old')
    await store(4)
    const both = [tokenFor({ provider: 'github' }), tokenFor({ provider: 'github' })]
    // A second refresh would have produced "renewed-2" for one of the two requests.
    expect(await Promise.all(both)).toEqual(['renewed-1', 'renewed-1'])

    // This token has an hour left, so the expiry check leaves it alone and a renewal can come only
    // from a refusal.
    await project.credentials.setCredential({ provider: 'jira', credential: signIn('revoked', 60) })
    // The GitHub refresh was number 1, so the next one, for Jira, yields this token.
    validTokens = ['renewed-2']
    const ask = (failure: string) =>
      project.providers.withTracker({ provider: 'jira' }, (tracker) => tracker.getComment(failure))
    // These messages contain 401 without being a refused sign-in. A renewal here would use up
    // "renewed-2" and break the expectations below.
    for (const other of ['Issue 401 not found', 'PROJ-401 is locked', 'Timeout: https://a.org/401/']) {
      await expect(ask(other)).rejects.toThrow(other)
    }
    expect(await ask('Jira answered 401')).toBe('renewed-2')
    // With no token accepted, the refusal leads to "renewed-3", and the second attempt fails for
    // good. That makes three refreshes: one for GitHub and two for Jira.
    validTokens = []
    await expect(ask('Unauthorized')).rejects.toThrow('Unauthorized')
    expect(renewals).toBe(3)

    // Stored with a token alone, without a sign-in that could be renewed, so the refusal reaches
    // the caller and the count stays at three.
    await addAccounts({ jira: { token: 'personal' } })
    await expect(ask('Jira answered 401')).rejects.toThrow('Jira answered 401')
    expect(renewals).toBe(3)
  })
})

// Both rows fall inside the margin, so a refresh is tried and fails. With 4 minutes left the old
// token still works and is used; at -1 it has expired, so the failure is passed on.
describe('an account whose token cannot be refreshed', () => {
  it.each([
    { minutes: 4, outcome: 'old' },
    { minutes: -1, outcome: 'The sign-in service is down' },
  ])('with $minutes minutes left gives $outcome', async ({ minutes, outcome }) => {
    registerService(project.registry, CredentialService, {
      refreshOAuthToken: async () =>
        create(RefreshOAuthTokenResponseSchema, { success: false, message: 'The sign-in service is down' }),
    })
    await project.credentials.setCredential({ provider: 'github', credential: signIn('old', minutes) })
    const sourceControl = project.openSourceControl({ provider: 'github' })
    // Turns a rejection into its message, so that one expectation serves both rows.
    const token = await sourceControl.then((opened) => opened.getCredentialUsername()).catch(({ message }) => message)
    expect(token).toBe(outcome)
  })
})

/**
 * Sets the OAuth method and a refresh token, without which an expiry time is ignored. Negative
 * minutes give a token that has already expired.
 */
const signIn = (token: string, minutes: number) => ({
  token,
  authMethod: AuthMethod.OAUTH,
  refreshToken: 'refresh',
  tokenExpiry: new Date(Date.now() + minutes * 60_000).toISOString(),
})

describe('the source control of a worktree', () => {
  // Opens as a window does, not as an agent, and without a pull request number. The cast exposes
  // the stub's `params`, which local source control need not have.
  const open = async () => {
    const { id, providers, repository } = project
    const opened = await providers.withWorktreeScm(
      { worktreePath: repository.path, repoWindowId: id },
      async (provider) => provider,
    )
    return opened as ReturnType<typeof openSourceControl>
  }

  it('is local without a remote, and with a remote that has no account once local pull requests exist', async () => {
    expect((await open()).providerName).toBe('local')

    const { id, providers, repository } = project
    repository.git('remote', 'add', 'origin', 'git@github.com:acme/shop.git')
    await expect(open()).rejects.toThrow('No credentials configured for provider: github')
    const place = { worktreePath: repository.path, repoWindowId: id }
    expect(await providers.matchWorktreeRemotes(place)).toEqual({
      repoWindowId: id,
      remoteUrls: ['git@github.com:acme/shop.git'],
    })

    // Naming no provider marks the request as an agent's, which falls back to local pull requests
    // at once. The one created here then lets windows fall back too.
    const forAgent = await project.openSourceControl({ repository_window_id: id })
    await forAgent.createPr('Login', 'login', 'main', '')
    expect(await (await open()).listPrs()).toHaveLength(1)

    await addAccounts({ github: { token: 'secret' } })
    expect((await open()).providerName).toBe('github')
    expect(await providers.matchWorktreeRemotes(place)).toMatchObject({
      resolved: { credentialKey: 'github' },
      login: { origin: 'https://github.com', token: 'secret' },
    })
  })

  it('is not local for an agent while the accounts are locked, unless its host is unknown or local pull requests exist', async () => {
    const { id, providers, registry, repository } = project
    const host = () => providers.findPullRequestHost({ worktreePath: repository.path, repoWindowId: id })
    const forAgent = () => project.openSourceControl({ repository_window_id: id })
    // `encryptionAvailable` is left unset and reads as false; together with `unreadable` this is
    // what `areLocked` looks for.
    registerService(registry, CredentialService, {
      getCredentials: async () => create(GetCredentialsResponseSchema, { unreadable: true }),
    })
    repository.git('remote', 'add', 'origin', 'https://git.example.com/acme/shop.git')
    // Opened while the address belongs to no known service, since agents are refused once the
    // remote points to GitHub. It is needed later to create the local pull request.
    const local = await forAgent()
    repository.git('remote', 'set-url', 'origin', 'git@github.com:acme/shop.git')
    await expect(forAgent()).rejects.toThrow('key store is locked')
    expect(await host()).toBe('github')
    await local.createPr('Login', 'login', 'main', '')
    expect([(await forAgent()).providerName, await host()]).toEqual(['local', 'local'])
  })

  it("stays the same for a tab's own pull request when an account is connected or removed", async () => {
    const { id, providers, repository, connection } = project
    repository.git('remote', 'add', 'origin', 'git@github.com:acme/shop.git')
    const local = await project.openSourceControl({ repository_window_id: id })
    await local.createPr('Login', 'login', 'main', '')
    const tab = await project.createTab('Pair', 'admin')
    const store = (url: string | null) =>
      connection.run('UPDATE repository_window_tab SET pr_number = 1, pr_url = ? WHERE id = ?', url, tab.id)
    // A number without a page marks the tab's pull request as a local one.
    store(null)
    await addAccounts({ github: { token: 'secret' } })

    const place = { worktreePath: tab.worktreePath, tabId: tab.id }
    const hostOf = (pr_number?: number) =>
      providers.withWorktreeScm({ ...place, pr_number }, async ({ providerName }) => providerName)
    const forAgent = { tab_id: tab.id, pr_number: 1 }
    expect(await providers.withSourceControl(forAgent, async ({ providerName }) => providerName)).toBe('local')
    // Number 1 is the tab's own and stays local despite the new account. Number 2 and a missing
    // number do not match it, so the remote decides.
    expect([await hostOf(1), await hostOf(2), await hostOf()]).toEqual(['local', 'github', 'github'])
    store('https://github.com/acme/shop/pull/1')
    expect(await hostOf(1)).toBe('github')
    await addAccounts({ github: { token: '' } })
    expect(await hostOf(2)).toBe('local')
    // Local pull requests exist, which is enough for number 2. Number 1 now has a page on GitHub,
    // and falling back would show the different, local number 1.
    await expect(hostOf(1)).rejects.toThrow('No credentials configured for provider: github')
  })

  it('is that of origin, where branches are pushed, whatever other remotes there are', async () => {
    project.repository.git('remote', 'add', 'mirror', 'https://github.com/acme/mirror')
    await addAccounts({ github: { token: 't' }, gitlab: { token: 't' } })
    expect((await open()).providerName).toBe('local')
    project.repository.git('remote', 'add', 'origin', 'https://gitlab.com/acme/shop')
    expect((await open()).providerName).toBe('gitlab')
  })

  it.each([
    {
      remote: 'https://git.example.com/group/sub/shop.git',
      account: 'gitlab',
      params: { scm_provider: 'gitlab', scm_host: 'git.example.com', scm_project_path: 'group/sub/shop' },
    },
    {
      remote: 'https://github.com/acme/shop.js',
      account: 'github',
      params: { scm_provider: 'github', project_owner: 'acme', repo: 'shop.js' },
    },
    {
      remote: 'git@bitbucket.org:acme/shop.git',
      account: 'bitbucket-cloud',
      params: { scm_provider: 'bitbucket-cloud', scm_workspace: 'acme', scm_repo_slug: 'shop' },
    },
    {
      remote: 'https://dev.azure.com/acme/web/_git/shop',
      account: 'azure-devops',
      params: { scm_provider: 'azure-devops', scm_organization: 'acme', scm_project: 'web', repo: 'shop' },
    },
  ])('is the host of $remote', async ({ remote, account, params }) => {
    project.repository.git('remote', 'add', 'origin', remote)
    // The self-hosted address is recognised through the account stored for it, so GitLab needs a
    // `baseUrl` here.
    await addAccounts({ [account]: { token: 't', baseUrl: account === 'gitlab' ? 'git.example.com' : '' } })
    expect((await open()).params).toMatchObject(params)
  })

  it.each([
    { remote: 'git@git.example.com:acme/shop.git', provider: 'gitlab', host: 'git.example.com' },
    { remote: 'git@github-work:acme/shop.git', provider: 'github', host: 'github.com' },
  ])('is the host of $remote when the SSH configuration has an entry for it', async ({ remote, provider, host }) => {
    // The first entry leads to a bare IP address, yet the host must stay the one the account is
    // stored under. The second is an alias that must become github.com.
    useSshConfig('Host git.example.com\n  HostName 10.0.0.5\nHost github-work\n  HostName github.com\n')
    const { id, repository, providers, resolveWorkBase } = project
    const { git, path } = repository
    git('remote', 'add', 'origin', remote)
    // Creates the remote branch without a fetch, so that `resolveWorkBase` can find it.
    git('update-ref', 'refs/remotes/origin/main', 'main')
    await addAccounts({ gitlab: { token: 't', baseUrl: 'https://git.example.com' }, github: { token: 't' } })

    expect((await open()).params).toMatchObject({ scm_provider: provider, scm_host: host })
    expect(await resolveWorkBase(path)).toMatchObject({ ref: 'origin/main' })
    expect(await providers.scmParamsOfRemote(remote, id)).toMatchObject({ scm_provider: provider, scm_host: host })
  })
})
