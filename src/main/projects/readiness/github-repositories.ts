import { create } from '@bufbuild/protobuf'
import { githubRestRoot, localhostTolerantFetch } from '@main/integrations'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { type GitHubRepo, GitHubRepoSchema } from '@shared/schema/havrindel/v1/readiness_pb'

interface ApiRepository {
  name: string
  full_name: string
  description: string | null
  clone_url: string
  private: boolean
}

/** The hundred repositories of the account that changed last. */
export async function listGitHubRepos(account: ProviderCredential | undefined): Promise<GitHubRepo[]> {
  if (!account?.token) return []
  const response = await localhostTolerantFetch(
    `${githubRestRoot(account.baseUrl)}/user/repos?sort=updated&per_page=100`,
    {
      headers: { Authorization: `Bearer ${account.token}`, Accept: 'application/vnd.github+json' },
    },
  )
  if (!response.ok) return []
  const repositories = (await response.json()) as ApiRepository[]
  return repositories.map(({ name, full_name, description, clone_url, private: isPrivate }) =>
    create(GitHubRepoSchema, {
      name,
      fullName: full_name,
      description: description ?? '',
      cloneUrl: clone_url,
      private: isPrivate,
    }),
  )
}
