import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { git } from '@main/core/git/git'
import { fullRefOf } from '@shared/work-base'
import type { Flow } from './flow-step'
import { runGit } from './run-git'

/** Whatever the user's configuration says. Untracked files of a submodule are usually build output. */
const IGNORE_UNTRACKED = '--ignore-submodules=untracked'

/**
 * Of a repository inside the worktree git stores only the id of its commit. Fails where nobody else could get the files
 * then: a folder that is no submodule, or a submodule with edits or unpushed commits.
 */
export async function refuseUnpublishedRepositories(flow: Flow): Promise<void> {
  const paths = await listInnerRepositories(flow)
  if (paths.length === 0) return
  const submodules = await listSubmodules(flow)
  for (const path of paths) {
    const problem = submodules.includes(path) ? await findUnpublishedWork(join(flow.worktreePath, path)) : NO_SUBMODULE
    if (problem) throw new Error(`${path} ${problem}`)
  }
}

const NO_SUBMODULE =
  'is a git repository of its own, so the pull request would leave its files out. Delete its .git folder, or list it in .gitignore.'

/** The untracked ones, and those whose reference has changed since the branch left its base. */
async function listInnerRepositories(flow: Flow): Promise<string[]> {
  const untracked = await runGit(flow, ['ls-files', '--others', '--exclude-standard', '-z'])
  const base = fullRefOf(await flow.resolveWorkBase(flow.worktreePath))
  const start = (await runGit(flow, ['merge-base', base, 'HEAD'], { allow: [0, 1, 128] })).stdout.trim() || 'HEAD'
  const changed = await runGit(flow, ['diff', '--raw', '-z', '--no-renames', IGNORE_UNTRACKED, start, '--'])
  return [
    ...[...untracked.stdout.matchAll(/([^\0]+)\/\0/g)].map(([, path = '']) => path),
    ...[...changed.stdout.matchAll(/:\d+ 160000 \S+ \S+ \w\0([^\0]+)\0/g)].map(([, path = '']) => path),
  ]
}

async function listSubmodules(flow: Flow): Promise<string[]> {
  const paths = ['config', '-z', '--file', '.gitmodules', '--get-regexp', '^submodule\\..*\\.path$']
  const { stdout } = await runGit(flow, paths, { allow: [0, 1, 128] })
  return stdout.split('\0').map((entry) => entry.slice(entry.indexOf('\n') + 1))
}

async function findUnpublishedWork(submodule: string): Promise<string | undefined> {
  // Its files were never fetched.
  if (!existsSync(join(submodule, '.git'))) return undefined
  const { stdout: edits } = await git(submodule, ['status', '--porcelain', '--untracked-files=no', IGNORE_UNTRACKED])
  if (edits) return 'is a submodule with uncommitted changes. Commit and push them there first.'
  const { stdout: commits } = await git(submodule, ['rev-list', '-1', 'HEAD', '--not', '--remotes', '--tags'])
  return commits && 'is a submodule with commits that are on no remote. Push them there first.'
}
