import { git } from './git'
import { currentBranch } from './refs'

const USUAL_NAMES = ['main', 'master', 'trunk']

/** The branch that a new project's pull requests go into. */
export async function detectDefaultBranch(repository: string): Promise<string> {
  return (await findDefaultBranch(repository)) ?? currentBranch(repository)
}

/** Origin's default branch, or one with a usual name. The one that is checked out may be a feature branch. */
export async function findDefaultBranch(repository: string): Promise<string | undefined> {
  const refs = ['refs/remotes/origin/HEAD', ...USUAL_NAMES.flatMap(refsOf)]
  const [current, listed] = await Promise.all([
    currentBranch(repository),
    git(repository, ['for-each-ref', '--format=%(refname) %(symref:lstrip=3)', ...refs]).catch(() => undefined),
  ])
  const targets = new Map((listed?.stdout ?? '').split('\n').map((line) => line.split(' ') as [string, string]))
  const ofOrigin = targets.get('refs/remotes/origin/HEAD')
  if (ofOrigin) return ofOrigin
  if (USUAL_NAMES.includes(current)) return current
  return USUAL_NAMES.find((name) => refsOf(name).some((ref) => targets.has(ref)))
}

const refsOf = (branch: string) => [`refs/heads/${branch}`, `refs/remotes/origin/${branch}`]
