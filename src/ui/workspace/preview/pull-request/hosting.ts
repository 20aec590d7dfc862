import type { PrDetails } from '@shared/pull-requests'
import { CONNECTABLE_HOSTS, useReadinessStore } from '@ui/project'
import { useTabs } from '@ui/session/tabs'
import { useAnswer } from '../../use-answer'

/** The host of the project's pull requests. */
export interface Hosting {
  /** "local" also when the project has a remote that Ivra has no account for. */
  provider: string
  hasRemotes: boolean
  /** The branch that new pull requests go into; empty until it is known. */
  baseBranch: string
  /** Why local pull requests have no page. */
  missing: string
  /** For a local pull request of a project whose new work starts at origin. */
  isLeftLocal?: true
}

/** Asks again when `revision` changes, since an account can be connected at any time. */
export function useHosting(revision?: unknown): Hosting {
  const directory = useTabs((state) => state.directoryPath)
  const remote = useReadinessStore((state) => state.scmProvider) ?? 'local'
  const { value: base, error } = useAnswer(() => WindowBridge.git.getWorkBase(directory), `${directory} ${revision}`)
  return {
    provider: base?.isRemote === false ? 'local' : remote,
    hasRemotes: remote !== 'local',
    baseBranch: base?.branch ?? (error ? 'main' : ''),
    missing: whyLocal(remote),
  }
}

function whyLocal(remote: string): string {
  if (remote === 'local') return 'no remote connected'
  return CONNECTABLE_HOSTS.includes(remote) ? 'no account connected' : 'local pull request'
}

/** A pull request stays local when an account is connected later. */
export function hostingOf(hosting: Hosting, details: PrDetails | undefined): Hosting {
  if (!details || details.url || hosting.provider === 'local') return hosting
  return { ...hosting, provider: 'local', missing: 'local pull request', isLeftLocal: true }
}

/** Azure DevOps does not report the page with the diff. Local pull requests have none. */
export function changesPageOf({ changesUrl, url }: PrDetails): string {
  return changesUrl ?? (url && `${webPageOf(url)}?_a=files`)
}

/** Azure DevOps reports the address of a pull request in its API, which opens as raw data. */
export function webPageOf(url: string): string {
  return url.replace(/\/_apis\/git\/repositories\/([^/]+)\/pullRequests\/(\d+).*$/i, '/_git/$1/pullrequest/$2')
}
