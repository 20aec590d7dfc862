import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { createRepository } from '../../../../test/builders/repository'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { afterRunningFetch } from './fetch-turn'

it('fetches in one worktree after the other, unless the wait is cancelled, and in other repositories at once', async () => {
  const { path, git } = await createRepository()
  const worktree = join(temporaryFolder(), 'ada')
  git('worktree', 'add', '--quiet', '--detach', worktree)
  const started: string[] = []
  const release = new AbortController()
  const fetch = (directory: string, name: string, signal?: AbortSignal) =>
    afterRunningFetch(directory, signal, async () => {
      started.push(name)
      if (name === 'first') await new Promise((resolve) => release.signal.addEventListener('abort', resolve))
      if (name === 'first') throw new Error('No route to host')
    })

  const first = fetch(path, 'first')
  const failed = expect(first).rejects.toThrow('No route to host')
  await vi.waitFor(() => expect(started).toEqual(['first']))
  const second = fetch(worktree, 'second')
  await fetch((await createRepository()).path, 'other repository')
  await fetch(worktree, 'cancelled', AbortSignal.timeout(50))
  expect(started).toEqual(['first', 'other repository', 'cancelled'])
  release.abort()
  await Promise.all([failed, second])
  expect(started.at(-1)).toBe('second')
})
