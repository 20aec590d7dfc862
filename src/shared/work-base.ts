/** The branch at which work starts, and into which the project's pull requests are merged. */
export interface WorkBase {
  branch: string
  /** `origin/<branch>` when the pull requests live at a host, otherwise the local `<branch>`. */
  ref: string
  /** Whether to fetch from and push to origin. False for local pull requests, even if the project has an origin. */
  isRemote: boolean
}

/** The full ref name, which git cannot confuse with a tag or a file of the same name. */
export function fullRefOf({ branch, isRemote }: WorkBase): string {
  return isRemote ? `refs/remotes/origin/${branch}` : `refs/heads/${branch}`
}

/** Where file names ignore case, as on macOS and Windows, "MAIN" names the branch "main" too. */
export const isBaseBranch = (base: WorkBase, branch: string) => branch.toLowerCase() === base.branch.toLowerCase()

/** For the user and for agents, which would otherwise publish private files. */
export function explainMissingBase({ branch, ref, isRemote }: WorkBase): string {
  const missing = `There is no branch ${ref} to start from`
  if (!isRemote) return missing
  const renamed = 'If it was renamed, the user has to enter its new name as git.defaultBranch in .ivra/workflows.json'
  const empty = `If origin is still empty, only the user may push it, since that publishes all commits of the project: git push --set-upstream origin ${branch}`
  return `${missing}. ${renamed}. ${empty}`
}
