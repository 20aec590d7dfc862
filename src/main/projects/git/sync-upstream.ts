import { assertBranchName } from '@main/core/git/branch-name'
import { GitError } from '@main/core/git/git'
import { gitWithRetry } from '@main/core/git/retry-on-git-lock'

export interface SyncResult {
  status: 'up_to_date' | 'merged' | 'conflict'
  message: string
}

interface SyncRequest {
  cwd: string
  epicBranch?: string
  taskBranch?: string
}

/**
 * Merges the remote's main branch into the task branch, through the epic's branch when there is one. A conflict leaves
 * the merge open for the agent to resolve.
 */
export async function syncUpstreamNative({ cwd, epicBranch, taskBranch }: SyncRequest): Promise<SyncResult> {
  for (const name of [epicBranch, taskBranch]) if (name) await assertBranchName(name)
  await gitWithRetry(cwd, ['fetch', 'origin', '--quiet'])
  if (epicBranch && taskBranch) return syncThroughEpic(cwd, epicBranch, taskBranch)

  const status = await merge(cwd, 'origin/main')
  const message = {
    conflict: 'Merge produced conflicts. Resolve them in your working tree, re-run guardrails, then commit.',
    up_to_date: 'Already up to date with upstream.',
    merged: 'Synced with upstream main.',
  }[status]
  return { status, message }
}

async function syncThroughEpic(cwd: string, epic: string, task: string): Promise<SyncResult> {
  await gitWithRetry(cwd, ['-c', 'checkout.defaultRemote=origin', 'checkout', epic])
  const epicMerge = await updateEpic(cwd, epic).catch(async (error) => {
    // The agent would go on working on the epic's branch without knowing it.
    await gitWithRetry(cwd, ['checkout', task]).catch(() => {})
    throw error
  })
  if (epicMerge === 'conflict') {
    const message = `Merge conflict while merging main into epic branch. You are currently on '${epic}', not your task branch '${task}'. Resolve conflicts, re-run guardrails, then commit and checkout your task branch.`
    return { status: 'conflict', message }
  }

  await gitWithRetry(cwd, ['checkout', task])
  const taskMerge = await merge(cwd, epic)
  if (taskMerge === 'conflict') {
    const message =
      'Merge conflict while merging epic branch into task branch. Resolve in your working tree, re-run guardrails, then commit.'
    return { status: 'conflict', message }
  }
  return epicMerge === 'up_to_date' && taskMerge === 'up_to_date'
    ? { status: 'up_to_date', message: 'Already up to date with upstream.' }
    : { status: 'merged', message: 'Synced task branch via epic branch with upstream.' }
}

async function updateEpic(cwd: string, epic: string): Promise<SyncResult['status']> {
  // Pull requests of other agents go into it on the remote, which would refuse an older state.
  const published = `refs/remotes/origin/${epic}`
  const { stdout: isPublished } = await gitWithRetry(cwd, ['for-each-ref', published])
  if (isPublished && (await merge(cwd, published)) === 'conflict') return 'conflict'

  const status = await merge(cwd, 'origin/main')
  if (status !== 'conflict') await gitWithRetry(cwd, ['push', 'origin', epic])
  return status
}

async function merge(cwd: string, ref: string): Promise<SyncResult['status']> {
  try {
    const { stdout } = await gitWithRetry(cwd, ['merge', ref, '--no-edit'])
    return stdout.includes('Already up to date') ? 'up_to_date' : 'merged'
  } catch (error) {
    const output = error instanceof GitError ? error.result.stderr + error.result.stdout : ''
    if (/CONFLICT|Automatic merge failed/.test(output)) return 'conflict'
    throw error
  }
}
