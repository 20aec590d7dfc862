import type { ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { git } from '@main/core/git/git'
import { logger } from '@main/core/logging/logger'
import type { TrackerParams } from '@shared/issues'
import { keyPrefixOf } from '@shared/trackers'
import type { WorkBase } from '@shared/work-base'
import type { IssueTrackerProvider } from '../contracts/issue-tracker'
import type { SourceControlProvider } from '../contracts/source-control'
import type { GitLogin } from '../git/git-login'
import type { IssueNaming } from '../issue-pull-requests/issue-naming'
import { IssuePullRequests, type IssueSource } from '../issue-pull-requests/issue-pull-requests'
import { LocalSourceControl } from '../local/local-source-control'
import { LocalTracker } from '../local/local-tracker'
import type { SourceControlHost } from '../remotes/parse-remote'
import { readOriginUrls } from '../remotes/remote-url'
import type { RemoteMatch } from '../remotes/resolve-remote-credential'
import { withRealHosts } from '../remotes/ssh-host'
import { type Account, createAccounts, LockedAccountsError, MissingAccountError } from './accounts'
import { findPlace, type Place, type ProjectLookups } from './place'
import { remoteToScmParams, selectRemote } from './remote-params'
import type { RemoteProviders } from './remote-providers'
import { canRetryWithNewLogin } from './unauthorized-error'

interface ProvidersNeeds {
  registry: ServiceRegistry
  connection: DatabaseConnection
  lookups: ProjectLookups
  remote: RemoteProviders
  resolveWorkBase(directory: string): Promise<WorkBase>
}

interface Worktree {
  worktreePath: string
  tabId?: string
  repoWindowId?: string
}

/** Names the pull request that a request is about, if it is about one. */
interface AboutPr {
  pr_number?: unknown
  /** For a local pull request that its tab has not stored yet. */
  is_local?: boolean
}

interface WorktreeRemotes {
  repoWindowId: string
  remoteUrls: string[]
  /** The remote whose host has an account, and the login for git there. */
  resolved?: RemoteMatch
  login?: GitLogin
}

interface Opened<Provider> {
  provider: Provider
  account?: Account
}

export type SourceControlWork<T> = (host: SourceControlProvider, pullRequests: IssuePullRequests) => Promise<T>

export type Providers = ReturnType<typeof bootstrapProviders>

/** Opens issue trackers and source control. Nothing is cached: every call uses the current accounts. */
export function bootstrapProviders({ registry, connection, lookups, remote, resolveWorkBase }: ProvidersNeeds) {
  const accounts = createAccounts(registry)
  const placeOf = (params: TrackerParams) => findPlace(lookups, params)

  async function openTracker(params: TrackerParams): Promise<Opened<IssueTrackerProvider>> {
    const { provider: kind, label } = params
    const { projectId, projectDirectory, directory } = placeOf(params)
    if (kind === 'local') {
      const place = { repositoryWindowId: projectId, workingDirectory: directory }
      const readyStatus = () => lookups.readReadyStatus(projectDirectory)
      return { provider: new LocalTracker({ connection, ...place, label, readyStatus }) }
    }
    const account = await accounts.find(kind, { projectId })
    const open = new Map(Object.entries(remote.trackers)).get(`${kind}`)
    if (!open) throw new Error(`Unknown provider: ${kind}`)
    return { provider: await open(account.credential, { ...params, repository_window_id: projectId }), account }
  }

  async function openSourceControl(params: TrackerParams & AboutPr): Promise<Opened<SourceControlProvider>> {
    const place = placeOf(params)
    const kind = params.scm_provider || params.provider
    if (kind === 'local') {
      return { provider: new LocalSourceControl(connection, place.projectId, place.directory) }
    }
    // Jira and Linear have no pull requests, so the remote decides.
    if (!kind || kind === 'jira' || kind === 'linear') return openForWorktree(place, !kind, params.pr_number)

    const account = await accounts.find(kind, { projectId: place.projectId, host: params.scm_host || params.host })
    const open = new Map(Object.entries(remote.sourceControl)).get(kind satisfies SourceControlHost)
    if (!open) throw new Error(`Unknown SCM provider: ${kind}`)
    return { provider: await open(account.credential, params), account }
  }

  /**
   * The host of the worktree's remotes, or local pull requests when there is none. If the host has no account, agents
   * fall back to local pull requests; windows do so once the project has any. A tab's own pull request stays
   * where it is when an account is connected or removed: elsewhere, the same number is another one.
   */
  async function openForWorktree(
    place: Place,
    isForAgent: boolean,
    prNumber?: unknown,
  ): Promise<Opened<SourceControlProvider>> {
    const { projectId, directory } = place
    const ownPr = place.ownPr?.number === Number(prNumber) ? place.ownPr : undefined
    const params = { repository_window_id: projectId, cwd: directory }
    const { remoteUrls, resolved } = await matchRemotes(place)
    const { credentialKey, host, projectPath } = resolved ?? {}
    const details = { ...place, remoteUrls, credentialKey, host, projectPath }
    logger.debug('pr-flow', 'resolveWorktreeScm', 'resolution', details)

    const isLocalPr = ownPr && !ownPr.hasPage && hasOwnPullRequests(connection, projectId, ownPr.number)
    const selected = isLocalPr ? undefined : selectRemote(resolved, remoteUrls)
    if (selected) {
      try {
        return await openSourceControl({ ...params, ...remoteToScmParams(selected) })
      } catch (error) {
        const hasNoAccount = error instanceof MissingAccountError
        if (!hasNoAccount && !(error instanceof LockedAccountsError)) throw error
        const isLocal = (isForAgent && hasNoAccount) || hasOwnPullRequests(connection, projectId)
        if (ownPr?.hasPage || !isLocal) throw error
      }
    }
    if (projectId) return openSourceControl({ ...params, provider: 'local' })
    throw new Error(
      'Could not resolve SCM provider: no matching credentials, no recognized remote, and no repository_window_id',
    )
  }

  /** Finds the place for agents' pull requests: a host with an account, or else Ivra itself. */
  async function findPullRequestHost(place: Place): Promise<SourceControlHost | 'local'> {
    const { remoteUrls, resolved } = await matchRemotes(place)
    const selected = selectRemote(resolved, remoteUrls)
    if (!selected) return 'local'
    const scope = { projectId: place.projectId, host: remoteToScmParams(selected).scm_host }
    if (await accounts.lookUp(selected.provider, scope)) return selected.provider
    // Otherwise work would start from the user's local branch, and its pull request go to the host once they are unlocked.
    const isLocked = (await accounts.areLocked()) && !hasOwnPullRequests(connection, place.projectId)
    return isLocked ? selected.provider : 'local'
  }

  /** Compares where the issues of a project live with where its pull requests are. */
  async function readIssueNaming(
    place: Place,
    host: SourceControlProvider['providerName'],
  ): Promise<IssueNaming & { tracker: string }> {
    const { projectDirectory } = place
    const named = projectDirectory ? await lookups.readTracker(projectDirectory) : undefined
    const { provider = 'github', ...tracker } = named ?? {}
    const prefix = named && keyPrefixOf(named)
    if (prefix) return { tracker: `${provider} ${prefix}`, prefix, isInRepository: false }
    if (provider !== 'github') return { tracker: provider, prefix: 'ISSUE', isInRepository: provider === host }

    const { resolved, remoteUrls } = await matchRemotes(place)
    const { owner = '', repo = '' } = selectRemote(resolved, remoteUrls) ?? {}
    const nameOf = (of: { owner?: string; repo?: string }) => `${of.owner || owner}/${of.repo || repo}`.toLowerCase()
    const repository = nameOf({ owner: tracker.project_owner, repo: tracker.repo })
    const isInRepository = host === 'github' && repository === nameOf({})
    return { tracker: `github ${repository}`, prefix: 'ISSUE', isInRepository }
  }

  async function readIssueSource(place: Place, host: SourceControlProvider['providerName']): Promise<IssueSource> {
    const naming = await readIssueNaming(place, host)
    if (naming.tracker !== 'local') {
      return { ...naming, formerLocalIssues: listLocalIssues(connection, place.projectId) }
    }
    if (host === 'local' || !place.directory) return naming
    const { stdout } = await git(place.directory, ['for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads'])
    return { ...naming, ownBranches: new Set(stdout.split('\n')) }
  }

  async function matchRemotes({ projectId, directory }: Place): Promise<WorktreeRemotes> {
    // Without a directory, git would read the one that Ivra was started in.
    const remoteUrls = directory ? await withRealHosts(await readOriginUrls(directory)) : []
    return { repoWindowId: projectId, remoteUrls, ...(await accounts.match(remoteUrls, projectId)) }
  }

  const placeOfWorktree = ({ worktreePath, tabId, repoWindowId }: Worktree) =>
    placeOf({ cwd: worktreePath, tab_id: tabId, repository_window_id: repoWindowId })

  /** When the host no longer accepts a sign-in, renews it and tries once more. */
  async function use<P, T>(open: () => Promise<Opened<P>>, work: (provider: P) => Promise<T>): Promise<T> {
    const { provider, account } = await open()
    try {
      return await work(provider)
    } catch (error) {
      if (!account || !canRetryWithNewLogin(error, account.credential)) throw error
      await accounts.renew(account)
      return work((await open()).provider)
    }
  }

  const workWithHost = <T>(
    place: Place,
    open: () => Promise<Opened<SourceControlProvider>>,
    work: SourceControlWork<T>,
  ) =>
    use(open, (host) => {
      const { projectId, projectDirectory } = place
      const pullRequests = new IssuePullRequests({
        ...{ connection, projectId, host },
        readIssueSource: () => readIssueSource(place, host.providerName),
        findBase: async () => (await resolveWorkBase(projectDirectory)).branch,
      })
      return work(host, pullRequests)
    })

  return {
    placeOf,
    withTracker: <T>(params: TrackerParams, work: (tracker: IssueTrackerProvider) => Promise<T>) =>
      use(() => openTracker(params), work),
    /** Without a provider in `params`, the remotes of the worktree decide. */
    withSourceControl: <T>(params: TrackerParams & AboutPr, work: SourceControlWork<T>) =>
      workWithHost(placeOf(params), () => openSourceControl(params), work),

    withWorktreeScm<T>({ pr_number, is_local, ...worktree }: Worktree & AboutPr, work: SourceControlWork<T>) {
      const place = placeOfWorktree(worktree)
      const params = { provider: 'local', repository_window_id: place.projectId, cwd: place.directory } as const
      const open = () => (is_local ? openSourceControl(params) : openForWorktree(place, false, pr_number))
      return workWithHost(place, open, work)
    },

    findPullRequestHost: (worktree: Worktree) => findPullRequestHost(placeOfWorktree(worktree)),
    /** Reads the form in which pull requests on `host` name the project's issues. */
    readIssueNaming: (worktree: Worktree, host: SourceControlHost | 'local') =>
      readIssueNaming(placeOfWorktree(worktree), host),
    /** Also answers where there is no account, for example for a push over SSH. */
    matchWorktreeRemotes: (worktree: Worktree) => matchRemotes(placeOfWorktree(worktree)),
    /** The owner and repository of the remote that has an account, for tracker calls; empty when there is none. */
    async remoteParamsOf(params: TrackerParams): Promise<TrackerParams> {
      const { resolved } = await matchRemotes(placeOf(params))
      const selected = selectRemote(resolved, [])
      if (!selected) return {}
      const { provider: _, ...remoteParams } = remoteToScmParams(selected)
      return {
        project_owner: selected.owner,
        repo: selected.repo,
        scm_project_path: resolved?.projectPath,
        ...remoteParams,
      }
    },
    /** Finds the parameters for the source control of a remote; nothing when its address belongs to no known service. */
    async scmParamsOfRemote(remoteUrl: string, projectId: string): Promise<TrackerParams | undefined> {
      const urls = await withRealHosts([remoteUrl])
      const selected = selectRemote((await accounts.match(urls, projectId)).resolved, urls)
      return selected && { ...remoteToScmParams(selected), repository_window_id: projectId }
    },
    /** The project's own account on the server of an address, or else the shared one. */
    loginFor: async (url: string, projectId?: string) => (await accounts.match([url], projectId)).login,
  }
}

function hasOwnPullRequests(connection: DatabaseConnection, projectId: string, number?: number): boolean {
  const sql = 'SELECT 1 FROM local_pull_requests WHERE repository_window_id = ? AND number = ifnull(?, number) LIMIT 1'
  return connection.queryOne(sql, projectId, number ?? null) !== undefined
}

function listLocalIssues(connection: DatabaseConnection, projectId: string): Map<number, string> {
  const sql = 'SELECT number, title FROM local_issues WHERE repository_window_id = ?'
  const issues = connection.queryAll<{ number: number; title: string }>(sql, projectId)
  return new Map(issues.map(({ number, title }) => [number, title]))
}
