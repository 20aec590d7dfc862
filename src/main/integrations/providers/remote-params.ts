import type { TrackerParams } from '@shared/issues'
import { type ParsedRemote, parseRemote } from '../remotes/parse-remote'
import type { RemoteMatch } from '../remotes/resolve-remote-credential'

/** The parameters that select a remote's source control. */
export function remoteToScmParams({ provider, host, owner, repo }: ParsedRemote): TrackerParams {
  const selected = { provider, scm_provider: provider }
  switch (provider) {
    case 'github':
      return { ...selected, scm_host: host, project_owner: owner, repo }
    case 'gitlab':
      return { ...selected, scm_host: host, scm_project_path: `${owner}/${repo}` }
    case 'bitbucket-cloud':
      return { ...selected, scm_workspace: owner, scm_repo_slug: repo }
    case 'azure-devops': {
      const [scm_organization, scm_project] = owner.split('/')
      return { ...selected, scm_organization, scm_project, repo }
    }
  }
}

/** The remote that an account was found for, or else the first one of a known service. */
export function selectRemote(match: RemoteMatch | undefined, remoteUrls: string[]): ParsedRemote | undefined {
  if (!match) return remoteUrls.map((url) => parseRemote(url)).find((remote) => remote !== undefined)
  const { provider, host, projectPath } = match
  const end = projectPath.lastIndexOf('/')
  return { provider, host, owner: projectPath.slice(0, Math.max(end, 0)), repo: projectPath.slice(end + 1) }
}
