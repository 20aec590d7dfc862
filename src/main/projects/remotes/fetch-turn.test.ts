import { join } from 'node:path'
import { NoAnswerError } from '@main/core/git/git'
import { gitPathOf } from '@main/core/git/git-path'
import { beforeEach, expect, it, vi } from 'vitest'
import { createRepository } from '../../../../test/builders/repository'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { afterRunningFetch } from './fetch-turn'

vi.mock('@main/core/git/git-path', { spy: true })
beforeEach(() => void vi.mocked(gitPathOf).mockClear())

/** A fetch looks for a running one as soon as it knows its repository. */
const waitUntilSought = (fetches: number) => vi.waitFor(() => expect(gitPathOf).toHaveResolvedTimes(fetches), 10_000)

it('fetches in one worktree after the other, unless the wait is cancelled, and in other repositories at once', async () => {
  const { path, git } = await createRepository()
  const worktree = join(temporaryFolder(), 'ada')
  git('worktree', 'add', '--quiet', '--detach', worktree)
  const started: string[] = []
  const release = new AbortController()
  const fetch = (directory: string, name: string, signal?: AbortSignal) =>
    afterRunningFetch({ directory, remote: 'origin', signal }, async () => {
      started.push(name)
      if (name === 'first') await new Promise((resolve) => release.signal.addEventListener('abort', resolve))
      if (name === 'first') throw new Error('No route to host')
    })

  const first = fetch(path, 'first')
  const failed = expect(first).rejects.toThrow('No route to host')
  await vi.waitFor(() => expect(started).toEqual(['first']), 10_000)
  const second = fetch(worktree, 'second')
  await waitUntilSought(2)
  await fetch((await createRepository()).path, 'other repository')
  await fetch(worktree, 'cancelled', AbortSignal.timeout(50))
  expect(started).toEqual(['first', 'other repository', 'cancelled'])
  release.abort()
  await Promise.all([failed, second])
  expect(started.at(-1)).toBe('second')
})

it('does not wait twice for a server that does not answer', async () => {
  const origin = { directory: (await createRepository()).path, remote: 'origin' }
  let giveUp = () => {}
  const first = vi.fn(() => new Promise<never>((_, fail) => (giveUp = () => fail(new NoAnswerError('No answer')))))
  const second = vi.fn()
  const failed = [expect(afterRunningFetch(origin, first)).rejects.toThrow('No answer')]
  await vi.waitFor(() => expect(first).toHaveBeenCalled(), 10_000)
  failed.push(expect(afterRunningFetch(origin, second)).rejects.toThrow('No answer'))
  await waitUntilSought(2)
  giveUp()
  await Promise.all(failed)
  expect(second).not.toHaveBeenCalled()
})
