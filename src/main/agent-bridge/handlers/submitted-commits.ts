import { gitWithRetry } from '@main/core/git/retry-on-git-lock'
import { parseEpicBranch } from '@shared/epic-branch'

/** Lists the commits of one ref that another lacks. Undefined when git does not know one of them. */
export async function listNewCommits(worktree: string, head: string, base: string): Promise<string[] | undefined> {
  const { code, stdout } = await gitWithRetry(worktree, ['rev-list', `${base}..${head}`, '--'], { allow: [0, 128] })
  return code === 0 ? stdout.split('\n').filter(Boolean) : undefined
}

/** Lists the epics, other than `base`, whose branches also consist of some of the commits. */
export async function listEpicsAmong(
  commits: string[],
  worktree: string,
  { folder, head, base }: { folder: 'refs/heads' | 'refs/remotes/origin'; head: string; base: string },
): Promise<Set<string>> {
  // --first-parent leaves out what an epic has merged, which can be this very branch.
  const options = ['--first-parent', '--source', '--format=%H %S']
  const refs = [`--exclude=${folder}/${head}`, `--glob=${folder}/epic/`, `^${folder}/${base}`]
  const { stdout } = await gitWithRetry(worktree, ['log', ...options, ...refs, '--'])
  const submitted = new Set(commits)
  const found = stdout.split('\n').flatMap((line) => {
    const [commit = '', ref = ''] = line.split(' ')
    return submitted.has(commit) ? ref.slice(folder.length + 1) : []
  })
  return new Set(found.filter((branch) => parseEpicBranch(branch).epicNumber))
}
