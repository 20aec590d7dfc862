import { assertBranchName } from '@main/core/git/branch-name'
import { GitError, git } from '@main/core/git/git'
import { findBranchTip, findTip } from '@main/core/git/refs'
import { gitWithRetry } from '@main/core/git/retry-on-git-lock'
import { listWorktrees } from '@main/core/git/worktree-list'
import { assertStillWanted } from '@main/core/still-wanted'
import { mergeIntoBranch } from '@main/integrations'
import { errorMessageOf } from '@shared/error-message'
import { explainMissingBase, fullRefOf, type WorkBase } from '@shared/work-base'
import { overOwnFiles } from '../git/own-files'
import { fetchRemote } from './fetch-remote'
import { type LoginFor, withRemoteLogin } from './remote-login'
import { bringingSubmodules } from './update-submodules'

export interface SyncResult {
  status: 'up_to_date' | 'merged' | 'conflict'
  message: string
}

export interface SyncRequest {
  cwd: string
  base: WorkBase
  epicBranch?: string
  taskBranch?: string
  loginFor: LoginFor
}

const UP_TO_DATE = 'Already up to date with upstream.'
const TASK_CONFLICT =
  'Merge conflict while merging epic branch into task branch. Resolve in your working tree, re-run guardrails, then commit.'

/**
 * Merges the base into the task branch, through the epic's branch when there is one. A conflict leaves the merge open for
 * the agent to resolve. With a local base nothing is fetched or pushed.
 */
export async function syncUpstreamNative(request: SyncRequest): Promise<SyncResult> {
  const { cwd, base, epicBranch, taskBranch, loginFor } = request
  for (const name of [epicBranch, taskBranch]) if (name) await assertBranchName(name)
  if (base.isRemote) await fetchRemote(cwd, 'origin', { loginFor })
  if (!(await findTip(cwd, fullRefOf(base)))) throw new Error(explainMissingBase(base))
  assertStillWanted()
  return bringingSubmodules(cwd, loginFor, async () =>
    epicBranch && taskBranch
      ? syncThroughEpic(request, epicBranch, taskBranch)
      : describeMerge(await merge(cwd, base.ref), base),
  )
}

async function syncThroughEpic(request: SyncRequest, epic: string, task: string): Promise<SyncResult> {
  const { cwd, base } = request
  const update = await mergeBaseIntoEpic(request, epic)
  assertStillWanted()
  if (update.kind === 'conflict') return openEpicConflict(cwd, update.ref, base, epic, task)

  await gitWithRetry(cwd, ['checkout', task, '--'])
  const status = await merge(cwd, epic)
  return describeMerge(status === 'up_to_date' ? update.kind : status, 'epic')
}

/** Brings an epic's branch up to date with the base and with origin, and pushes it. A conflict names the ref that has it. */
export async function mergeBaseIntoEpic(
  request: SyncRequest,
  epic: string,
  attempts = 3,
): Promise<{ kind: 'merged' | 'up_to_date' } | { kind: 'conflict'; ref: string }> {
  const { cwd, base, loginFor } = request
  let isChanged = false
  // The epic is not checked out for this: another worktree may have it.
  for (const ref of [...(base.isRemote ? await trackPublishedEpic(cwd, epic) : []), fullRefOf(base)]) {
    const { kind } = await mergeIntoBranch(cwd, epic, { ref, message: `Merge ${base.branch} into ${epic}`, how: 'ff' })
    if (kind === 'conflict') return { kind, ref }
    isChanged ||= kind === 'merged'
  }
  if (base.isRemote) {
    const push = ['push', 'origin', `refs/heads/${epic}`]
    try {
      await withRemoteLogin({ directory: cwd, loginFor }, (env) => gitWithRetry(cwd, push, { env }))
    } catch (error) {
      // A reviewer may have merged into the epic since it was fetched.
      if (attempts === 1 || !errorMessageOf(error).includes('[rejected]')) throw error
      await fetchRemote(cwd, 'origin', { loginFor })
      return mergeBaseIntoEpic(request, epic, attempts - 1)
    }
  }
  return { kind: isChanged ? 'merged' : 'up_to_date' }
}

/** The message for an agent after the base, or its epic's branch, was merged into its own branch. */
export function describeMerge(status: SyncResult['status'], source: WorkBase | 'epic'): SyncResult {
  const messages =
    source === 'epic'
      ? { conflict: TASK_CONFLICT, merged: 'Synced task branch via epic branch with upstream.' }
      : {
          conflict: 'Merge produced conflicts. Resolve them in your working tree, re-run guardrails, then commit.',
          merged: `Synced with upstream ${source.branch}.`,
        }
  return { status, message: status === 'up_to_date' ? UP_TO_DATE : messages[status] }
}

/** Other agents' pull requests are merged into the epic on origin. Returns that ref, if any, and creates the local branch. */
async function trackPublishedEpic(cwd: string, epic: string): Promise<string[]> {
  const published = `refs/remotes/origin/${epic}`
  if (!(await findTip(cwd, published))) return []
  if (!(await findBranchTip(cwd, epic))) await gitWithRetry(cwd, ['branch', '--track', epic, published])
  return [published]
}

/** Repeats the merge in the agent's worktree, where the agent can resolve it. */
async function openEpicConflict(
  cwd: string,
  ref: string,
  base: WorkBase,
  epic: string,
  task: string,
): Promise<SyncResult> {
  const conflict = `Merge conflict while merging ${base.branch} into epic branch.`
  const holder = (await listWorktrees(cwd)).find(({ branch }) => branch === epic)
  const isHere = (await git(cwd, ['branch', '--show-current'])).stdout.trim() === epic
  if (!holder || isHere) {
    await gitWithRetry(cwd, ['checkout', epic, '--'])
    await merge(cwd, ref).catch(async (error) => {
      // Otherwise the agent would go on working on the epic's branch without knowing it.
      await gitWithRetry(cwd, ['checkout', task, '--']).catch(() => {})
      throw error
    })
    const message = `${conflict} You are currently on '${epic}', not your task branch '${task}'. Resolve conflicts, re-run guardrails, then commit and checkout your task branch.`
    return { status: 'conflict', message }
  }

  await gitWithRetry(cwd, ['checkout', task, '--'])
  if ((await merge(cwd, epic)) === 'conflict') return { status: 'conflict', message: TASK_CONFLICT }
  const status = await merge(cwd, ref)
  const message =
    status === 'conflict'
      ? `${conflict} Another worktree has '${epic}' checked out, so the merge is open on your task branch '${task}'. Resolve conflicts, re-run guardrails, then commit; your pull request takes the result into the epic.`
      : `Synced task branch with upstream. '${epic}' conflicts with it until your pull request is merged.`
  return { status, message }
}

function merge(cwd: string, ref: string): Promise<SyncResult['status']> {
  const merging = overOwnFiles(cwd, () => gitWithRetry(cwd, ['merge', ref, '--no-edit'])).then(({ stdout }) => stdout)
  return statusOfMerge(merging, (error) => (error instanceof GitError ? error.result : undefined))
}

/** Reads the outcome from the output of `git merge`. A failure that is no conflict is thrown. */
export async function statusOfMerge(
  merging: Promise<string>,
  outputOf: (error: unknown) => { stdout: string; stderr: string } | undefined,
): Promise<SyncResult['status']> {
  try {
    return (await merging).includes('Already up to date') ? 'up_to_date' : 'merged'
  } catch (error) {
    const { stdout = '', stderr = '' } = outputOf(error) ?? {}
    if (/CONFLICT|Automatic merge failed/.test(stderr + stdout)) return 'conflict'
    throw error
  }
}
