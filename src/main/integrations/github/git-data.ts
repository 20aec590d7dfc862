import type { NewCommit } from '../contracts/source-control'
import { pathSegment } from '../http/path-segment'
import type { GitHubApiClient } from './github-api-client'

/** Makes one commit without a clone. Fails when the branch moves meanwhile. */
export async function commitFiles(api: GitHubApiClient, { branch, baseBranch, files, message }: NewCommit) {
  const root = `${api.repoPath}/git`
  const create = async (kind: string, json: object) =>
    (await api.restRequest<{ sha: string }>(`${root}/${kind}`, { method: 'POST', json })).sha

  const ref = refPath(branch)
  const head = await headOf(api, branch).catch(() => undefined)
  const parent = head ?? (await headOf(api, baseBranch))
  const { tree: parentTree } = await api.restRequest<{ tree: { sha: string } }>(`${root}/commits/${parent}`)

  const entries: object[] = []
  for (const { path, content } of files) {
    entries.push({ path, mode: '100644', type: 'blob', sha: await create('blobs', { content, encoding: 'utf-8' }) })
  }
  const tree = await create('trees', { base_tree: parentTree.sha, tree: entries })
  const sha = await create('commits', { message, tree, parents: [parent] })

  if (head) await api.restRequest(`${root}/refs/${ref}`, { method: 'PATCH', json: { sha } })
  else await create('refs', { ref: `refs/heads/${branch}`, sha })
  return { sha, branchCreated: !head }
}

/** The id of a branch's last commit. */
export async function headOf(api: GitHubApiClient, branch: string): Promise<string> {
  return (await api.restRequest<{ object: { sha: string } }>(`${api.repoPath}/git/ref/${refPath(branch)}`)).object.sha
}

export async function deleteBranch(api: GitHubApiClient, branch: string): Promise<void> {
  await api.restRequest(`${api.repoPath}/git/refs/${refPath(branch)}`, { method: 'DELETE' })
}

/** Unencoded, "release#1" would name the branch "release". */
function refPath(branch: string): string {
  return `heads/${branch.split('/').map(pathSegment).join('/')}`
}
