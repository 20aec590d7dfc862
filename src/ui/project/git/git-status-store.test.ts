// @vitest-environment happy-dom
import type { WorktreeStatus } from '@shared/worktree-status'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { useGitStatusStore } from './git-status-store'

it('fetches only cached diffs again, and drops them when the status changes', async () => {
  const quoted = '"\\303\\244 b.ts"'
  const counts = { ahead: 0, behind: 0, staged: 0, modified: 0, untracked: 1, lastChecked: 1 }
  const status: WorktreeStatus = {
    ...counts,
    branch: 'main',
    hasUpstream: false,
    files: [{ path: quoted, status: '??', staged: false }],
    unlisted: 0,
  }
  const { upsert, fetchFileDiff, refetchCachedDiff } = useGitStatusStore.getState()
  const cached = () => useGitStatusStore.getState().diffs.get('/tab-1')?.get(quoted)?.[0]?.content
  let version = 0
  mainProcess.answer('git.getFileDiff', () => `version ${++version}`)

  upsert('/tab-1', status)
  await fetchFileDiff('/tab-1', quoted, true)
  for (const path of ['/tab-1/ä b.ts', '/tab-1/other.ts', '/tab-10/ä b.ts']) await refetchCachedDiff('/tab-1', path)
  upsert('/tab-1', { ...status, lastChecked: 2 })
  expect([cached(), version]).toEqual(['version 2', 2])

  upsert('/tab-1', { ...status, ahead: 1 })
  expect(cached()).toBeUndefined()
})
