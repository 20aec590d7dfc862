/**
 * Finds those of the user's own commits that a push of `revisions` would publish for the first time: the project's
 * directory, where the user works, has been at them. `askGit` runs git there or in a worktree.
 */
export async function findPrivateCommits(
  askGit: (...args: string[]) => Promise<string>,
  revisions: string[],
  remote = 'origin',
): Promise<string[]> {
  const read = async (...args: string[]) => (await askGit(...args)).split('\n').filter(Boolean)
  const published = ['--remotes=origin', `--remotes=${remote}`]
  const pushed = await read('rev-list', '--ignore-missing', ...revisions, '--not', ...published, '--')
  if (pushed.length === 0) return []
  // Unlike the branches, it also has the commits that the user has replaced since, perhaps to take a secret out.
  const ofUser = new Set(await read('reflog', 'show', '--format=%H', 'main-worktree/HEAD', '--'))
  return pushed.filter((commit) => ofUser.has(commit))
}
