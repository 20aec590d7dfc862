import { logger } from '@main/core/logging/logger'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { serverOf } from '../credentials/base-url'
import { hostOf } from '../public-hosts'
import { pathOnHost } from './remote-url'

export interface RemoteMatch {
  provider: 'github' | 'gitlab'
  host: string
  projectPath: string
  credentialKey: string
  remoteUrl: string
}

/**
 * Finds the stored account whose own server holds one of the remotes. An account of the project itself comes first;
 * those of other projects never count.
 */
export function resolveRemoteCredential(
  remoteUrls: string[],
  providers: Record<string, ProviderCredential>,
  projectId?: string,
): RemoteMatch | undefined {
  // In the order of the remotes: a repository can have a mirror at another host.
  const matches = remoteUrls.flatMap((remoteUrl) =>
    Object.entries(providers).flatMap(([credentialKey, credential]): RemoteMatch[] => {
      const provider = credentialKey.split(':', 1)[0]
      if (provider !== 'github' && provider !== 'gitlab') return []
      const host = hostOf(serverOf(provider, credential))
      const projectPath = pathOnHost(remoteUrl, host)
      return projectPath ? [{ provider, host, projectPath, credentialKey, remoteUrl }] : []
    }),
  )
  const ofProject = matches.filter(({ provider, credentialKey }) => credentialKey === `${provider}:repo:${projectId}`)
  const global = matches.filter(({ credentialKey }) => !credentialKey.includes(':repo:'))
  return first(ofProject, 'project-level') ?? first(global, 'global')
}

function first(matches: RemoteMatch[], level: string): RemoteMatch | undefined {
  if (matches.length > 1) {
    const data = matches.map(({ credentialKey, host, remoteUrl }) => ({ credentialKey, host, remoteUrl }))
    logger.warn('pr-flow', 'resolveRemoteCredential', `multiple ${level} credentials matched`, data)
  }
  return matches[0]
}
