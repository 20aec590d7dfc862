import { git } from '@main/core/git/git'

/**
 * How many of the user's own commits a push of `branch` would publish for the first time: those on branches that were
 * checked out in the project's directory, where the user works. An agent that works there too has made the latest one.
 */
export async function countPrivateCommits(worktree: string, branch: string): Promise<number> {
  const read = async (...args: string[]) =>
    (await git(worktree, args, { allow: [0, 128, 129] })).stdout.split('\n').filter(Boolean)
  const listUnpublished = (...tips: string[]) => read('rev-list', ...tips, '--not', '--remotes=origin', '--')

  const [ownFolder, sharedFolder] = await read('rev-parse', '--git-dir', '--git-common-dir')
  const tip = `refs/heads/${branch}`
  const pushed = await listUnpublished(ownFolder === sharedFolder ? `${tip}^@` : tip)
  if (pushed.length === 0) return 0

  const [branches, log] = await Promise.all([
    read('for-each-ref', '--format=%(refname)', 'refs/heads'),
    read('reflog', 'show', '--format=%gs', 'main-worktree/HEAD', '--'),
  ])
  const visited = new Set(log.flatMap((entry) => /^checkout: moving from (\S+) to (\S+)$/.exec(entry)?.slice(1) ?? []))
  const ofUser = branches.filter((name) => visited.has(name.replace('refs/heads/', '')))
  const unpublished = new Set(await listUnpublished('main-worktree/HEAD', ...ofUser))
  return pushed.filter((commit) => unpublished.has(commit)).length
}
