import { join } from 'node:path'
import { NoAnswerError } from '@main/core/git/git'
import { gitPathOf } from '@main/core/git/git-path'
import { beforeEach, expect, it, vi } from 'vitest'
import { createRepository } from '../../../../test/builders/repository'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { execStartupCommand } from '../windows/exec-command'
import { afterRunningFetch } from './fetch-turn'
import { findEpicBranch } from './find-epic-branch'
import { syncUpstreamNative } from './sync-upstream'

vi.mock('@main/core/git/git-path', { spy: true })
vi.mock('@main/core/git/git', async (load) => ({ ...(await load<object>()), ANSWER_LIMIT_MS: 2000 }))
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

it('lets an agent start while the fetch of another one waits for a passphrase', async () => {
  const { path: cwd, git } = await createRepository()
  git('branch', 'epic/ISSUE-7-login')
  git('remote', 'add', 'origin', 'git@server:shop.git')
  git('config', 'ssh.variant', 'simple')
  git('config', 'core.sshCommand', 'echo "WARNING: weak key exchange" >&2; cat #')
  const loginFor = () => undefined
  const base = { branch: 'main', ref: 'origin/main', isRemote: true }
  const start = () => execStartupCommand(cwd, 'git', ['fetch', 'origin'], loginFor)

  const sync = expect(syncUpstreamNative({ cwd, base, loginFor })).rejects.toThrow('The server has not answered')
  await waitUntilSought(1)
  expect(await start()).toMatchObject({ hasTimedOut: true })
  await sync
  const search = findEpicBranch(7, cwd, base, loginFor)
  await waitUntilSought(3)
  expect(await start()).toMatchObject({ hasTimedOut: true })
  expect(await search).toEqual({ branch: 'epic/ISSUE-7-login' })
})
