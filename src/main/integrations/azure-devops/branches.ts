import type { NewCommit } from '../contracts/source-control'
import type { AzureDevOpsApiClient } from './azure-devops-api-client'

/** The old id of a branch that is created, and the new id of one that is deleted. */
const NULL_OBJECT_ID = '0'.repeat(40)

export const refOf = (branch: string) => `refs/heads/${branch}`
export const branchOf = (ref: string) => ref.replace(/^refs\/heads\//, '')

/** Makes one commit without a clone. Fails when the branch moves meanwhile. */
export async function commitFiles(api: AzureDevOpsApiClient, { branch, baseBranch, files, message }: NewCommit) {
  const head = await findHead(api, branch)
  const parent = head ?? (await findHead(api, baseBranch))
  if (!parent) throw new Error(`Base branch ${baseBranch} not found`)

  // The service refuses "add" for a file that exists, and "edit" for one that does not.
  const changes = await Promise.all(
    files.map(async ({ path, content }) => {
      const query = { path: `/${path}`, versionType: 'Branch', version: head ? branch : baseBranch }
      const changeType = (await api.exists('/items', { query })) ? 'edit' : 'add'
      return { changeType, item: { path: query.path }, newContent: { content, contentType: 'rawtext' } }
    }),
  )
  // Without a parent, the new branch would share no history with its base.
  const start = head ? {} : { parents: [parent], newBranch: branch, baseRef: refOf(baseBranch) }
  const { commits } = await api.restRequest<{ commits?: { commitId: string }[] }>('/pushes', {
    method: 'POST',
    json: {
      refUpdates: [{ name: refOf(branch), oldObjectId: head ?? NULL_OBJECT_ID }],
      commits: [{ comment: message, changes, ...start }],
    },
  })
  return { sha: commits?.[0]?.commitId ?? parent, branchCreated: !head }
}

/** Refuses when the branch no longer ends with the commit `oldObjectId`. */
export async function deleteBranch(api: AzureDevOpsApiClient, branch: string, oldObjectId: string): Promise<void> {
  const { value } = await api.restRequest<{ value: { success?: boolean; updateStatus?: string }[] }>('/refs', {
    method: 'POST',
    json: [{ name: refOf(branch), oldObjectId, newObjectId: NULL_OBJECT_ID }],
  })
  // Azure DevOps answers a refused change with status 200.
  const [result] = value
  if (!result?.success) throw new Error(`Azure DevOps did not delete the branch ${branch}: ${result?.updateStatus}`)
}

export async function findHead(api: AzureDevOpsApiClient, branch: string): Promise<string | undefined> {
  const query = { filter: `heads/${branch}` }
  const { value } = await api.restRequest<{ value: { name: string; objectId: string }[] }>('/refs', { query })
  // The filter means "begins with".
  return value.find(({ name }) => name === refOf(branch))?.objectId
}
