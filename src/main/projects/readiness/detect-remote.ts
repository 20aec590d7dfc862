import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { git } from '@main/core/git/git'
import {
  type ParsedRemote,
  parseRemote,
  probeRemoteAccess,
  readRemoteUrls,
  resolveRemoteCredential,
  withRealHosts,
} from '@main/integrations'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { type DetectRemoteResponse, DetectRemoteResponseSchema } from '@shared/schema/havrindel/v1/readiness_pb'

type Providers = Record<string, ProviderCredential>

/** Finds the service that a project's remote belongs to, and tries to read the repository there. */
export async function detectRemote(
  directory: string,
  readAccounts: () => Promise<Providers>,
): Promise<DetectRemoteResponse> {
  const answer = (fields: MessageInitShape<typeof DetectRemoteResponseSchema>) =>
    create(DetectRemoteResponseSchema, fields)
  try {
    const urls = await withRealHosts(await readRemoteUrls(directory))
    if (urls.length === 0) return answer({ error: 'No git remotes found' })

    const remote = findRemote(urls, await readAccounts())
    if (!remote) return answer({ error: 'No recognized SCM remote found' })

    const { provider, owner, repo, account } = remote
    const found = { found: true, provider, owner, repo }
    if (!account?.token) return answer({ ...found, error: `No ${provider} credential available` })

    const [access, branch] = await Promise.all([
      probeRemoteAccess({ provider, owner, repo, account }),
      git(directory, ['branch', '--show-current']).then(
        ({ stdout }) => stdout.trim(),
        () => '',
      ),
    ])
    return answer({ ...found, accessible: access.ok, error: access.error, branch })
  } catch (error) {
    return answer({ error: (error instanceof Error && error.message) || 'Failed to detect remote' })
  }
}

type FoundRemote = Pick<ParsedRemote, 'provider' | 'owner' | 'repo'> & { account?: ProviderCredential }

function findRemote(urls: string[], providers: Providers): FoundRemote | undefined {
  const match = matchAccount(urls, providers)
  const resolved = match ? `${match.provider} (host=${match.host}, path=${match.projectPath})` : 'none'
  process.stdout.write(`[readiness] detectRemote resolved provider: ${resolved}\n`)
  if (match) {
    const path = match.projectPath.split('/')
    const repo = path.pop() ?? ''
    return { provider: match.provider, owner: path.join('/'), repo, account: providers[match.credentialKey] }
  }

  const configuredHosts = { github: providers.github?.baseUrl, gitlab: providers.gitlab?.baseUrl }
  for (const url of urls) {
    const remote = parseRemote(url, configuredHosts)
    if (!remote) continue
    // The accounts of GitHub and GitLab were all tried above: those left belong to other servers.
    const isShared = remote.provider === 'bitbucket-cloud' || remote.provider === 'azure-devops'
    return { ...remote, account: isShared ? providers[remote.provider] : undefined }
  }
  return undefined
}

/** The project is not known yet, so an account of any project may be the right one. */
function matchAccount(urls: string[], providers: Providers) {
  const projects = Object.keys(providers).flatMap((key) => /^[^:]+:repo:(.+)$/.exec(key)?.[1] ?? [])
  for (const project of [undefined, ...projects]) {
    const match = resolveRemoteCredential(urls, providers, project)
    if (match) return match
  }
  return undefined
}
