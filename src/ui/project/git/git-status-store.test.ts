// @vitest-environment happy-dom
import type { WorktreeStatus } from '@shared/worktree-status'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { useGitStatusStore } from './git-status-store'

it('keeps diffs until the status or the file changes', async () => {
  const quoted = '"\\303\\244 b.ts"'
  const counts = { ahead: 0, behind: 0, staged: 0, modified: 0, untracked: 1, lastChecked: 1 }
  const status: WorktreeStatus = {
    ...counts,
    branch: 'main',
    hasUpstream: false,
    files: [{ path: quoted, status: '??', staged: false }],
    unlisted: 0,
  }
  const { upsert, fetchFileDiff } = useGitStatusStore.getState()
  const cached = () => useGitStatusStore.getState().diffs.get('/tab-1')?.get(quoted)
  mainProcess.answer('git.getFileDiff', () => 'text')

  upsert('/tab-1', status)
  await fetchFileDiff('/tab-1', quoted, true)
  upsert('/tab-1', { ...status, lastChecked: 2 })
  const lines = cached()
  expect(lines?.map(({ content }) => content)).toEqual(['text'])
  await fetchFileDiff('/tab-1', quoted, true)
  expect(cached()).toBe(lines)
  mainProcess.answer('git.getFileDiff', () => 'other')
  await fetchFileDiff('/tab-1', quoted, true)
  expect(cached()?.map(({ content }) => content)).toEqual(['other'])

  upsert('/tab-1', { ...status, ahead: 1 })
  expect(cached()).toBeUndefined()
})
