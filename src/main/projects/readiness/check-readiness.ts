import { create } from '@bufbuild/protobuf'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { type ReadinessResult, ReadinessResultSchema } from '@shared/schema/havrindel/v1/readiness_pb'
import { readGitIdentity, readGitVersion } from './git-status'
import type { Programs } from './programs'

/** Looks for all that Ivra works with, everything at once. */
export async function checkReadiness(
  programs: Programs,
  accounts: Promise<Record<string, ProviderCredential>>,
): Promise<ReadinessResult> {
  const [claudePath, openCodePath, codex, git, providers] = await Promise.all([
    programs.resolveBinary('claude').catch(() => ''),
    programs.findOnPath('opencode'),
    checkCodex(programs),
    checkGit(programs),
    accounts.catch((): Record<string, ProviderCredential> => ({})),
  ])
  const account = (key: string) => {
    const { token, username } = providers[key] ?? {}
    return token ? { authenticated: true, username } : {}
  }
  return create(ReadinessResultSchema, {
    claudeCode: { installed: claudePath !== '', path: claudePath },
    openCode: { installed: openCodePath !== undefined, path: openCodePath },
    codex: providers['codex-api-key']?.token ? { ...codex, authMode: 'apikey' } : codex,
    git,
    github: account('github'),
    jira: account('jira'),
    gitlab: account('gitlab'),
    bitbucketCloud: account('bitbucket-cloud'),
    azureDevops: account('azure-devops'),
  })
}

async function checkCodex({ findOnPath, readCodexLogin }: Programs) {
  const path = await findOnPath('codex')
  return { installed: path !== undefined, path, authMode: path ? await readCodexLogin(path) : 'none' }
}

async function checkGit({ resolveBinary }: Programs) {
  const path = await resolveBinary('git').catch(() => undefined)
  const [version, identity] = path ? await Promise.all([readGitVersion(path), readGitIdentity(path)]) : []
  if (version === undefined || !identity) return {}
  const { hasUserName, hasUserEmail } = identity
  return { installed: true, version, hasUserName, hasUserEmail }
}
