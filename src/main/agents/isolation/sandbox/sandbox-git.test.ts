import { delimiter, join } from 'node:path'
import { git } from '@main/core/git/git'
import type { WorkBase } from '@shared/work-base'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { canIsolate, writeScript } from '../../../../../test/builders/isolated-machine'
import { addOrigin, createRepository } from '../../../../../test/builders/repository'
import { installSbx } from '../../../../../test/builders/sbx'
import { temporaryFolder } from '../../../../../test/builders/temporary-folder'
import { ClaudeSandboxRuntime } from './sandbox-runtime'
import { bringWorkToHost, type SandboxSync } from './sandbox-sync'
import { syncUpstreamInSandbox } from './sandbox-upstream'
import { cleanupSandboxWorktree, propagateBranchToSandbox } from './sandbox-worktree'

const LOCAL_BASE: WorkBase = { branch: 'main', ref: 'main', isRemote: false }
const DIRECTORY = '/tmp/ivra-worktrees/tab'

/** A running sandbox, and a tab whose host worktree is on the branch "task". */
async function openTab() {
  const bin = temporaryFolder()
  vi.stubEnv('PATH', [bin, process.env.PATH].join(delimiter))
  onTestFinished(() => void vi.unstubAllEnvs())
  const repository = await createRepository()
  const { dataDirectory, run } = await installSbx(bin).create('box', repository.path)
  const params = { sandboxName: 'box', repoPath: repository.path, dataDirectory }
  const { holderProcess } = await new ClaudeSandboxRuntime({ remoteTimeoutMs: 30_000 }).openSandbox(
    params,
    new AbortController().signal,
  )
  onTestFinished(() => holderProcess.terminate())

  const worktreePath = join(temporaryFolder(), 'worktree')
  repository.git('worktree', 'add', '-b', 'task', worktreePath)
  const tab = { tabId: 'tab', sandboxName: 'box', repoRoot: repository.path }
  const kept: string[] = []
  return {
    ...{ bin, repository, tab, kept, run },
    inside: (script: string) => run(DIRECTORY, script),
    onHost: async (...args: string[]) => (await git(worktreePath, args)).stdout.trim(),
    start: ({ isResume = false, base = LOCAL_BASE } = {}) =>
      propagateBranchToSandbox({ ...tab, worktreePath, base, isResume, onWorkKept: (path) => kept.push(path) }),
    sync: (fields?: Partial<SandboxSync>) => bringWorkToHost(tab, { tabId: 'tab', worktreePath, ...fields }),
  }
}

const STATE = 'git branch --show-current; git log -1 --format=%s; git status --porcelain'

describe.runIf(canIsolate)("a tab's work in a sandbox", { timeout: 120_000 }, () => {
  it('survives the end of a session, a resume and the next task', async () => {
    const { repository, tab, kept, run, inside, onHost, start } = await openTab()
    await repository.commit('main', { 'new.txt': '' })
    await onHost('merge', 'main')
    expect(await start()).toBe(DIRECTORY)
    // The root clone has main checked out, so its files must move with the branch.
    expect(run(repository.path, `${STATE}; ls new.txt`)).toBe('main\nChange new.txt\nnew.txt')

    inside('git checkout -b own; git commit --allow-empty -m Unpushed')
    await cleanupSandboxWorktree(tab)
    inside('touch draft')
    await start({ isResume: true })
    expect(inside(STATE)).toBe('own\nUnpushed\n?? draft')

    await start()
    expect([inside(STATE), kept.map((path) => run(path, STATE))]).toEqual([
      'task\nChange new.txt',
      ['own\nUnpushed\n?? draft'],
    ])

    inside('touch draft')
    await cleanupSandboxWorktree(tab)
    inside('rm draft')
    await cleanupSandboxWorktree(tab)
    expect(() => inside('true')).toThrow('No such file or directory')
  })

  it('keeps the commits of a branch whose worktree has gone, and follows the host where nothing is lost', async () => {
    const { run, inside, onHost, start, sync } = await openTab()
    await start()
    inside('git commit --allow-empty -m Unpushed')
    run('/', `rm -r ${DIRECTORY}`)
    await start()
    expect(inside(STATE)).toBe('task\nUnpushed')

    await sync()
    await onHost('commit', '--allow-empty', '-m', 'From the host')
    await start()
    expect(inside(STATE)).toBe('task\nFrom the host')
  })

  it('is committed and brought to the host, with a second branch on request', async () => {
    const { repository, inside, onHost, start, sync } = await openTab()
    expect(await sync({ commitMessage: 'Nothing' })).toBe('skipped')
    await start()
    inside('git checkout -b epic; git commit --allow-empty -m Epic; git checkout task')
    inside('mkdir .venv; touch a.txt .venv/pip')
    await sync({ otherBranch: 'epic' })
    expect([inside('git status --porcelain'), repository.git('log', '-1', '--format=%s', 'epic')]).toEqual([
      '?? a.txt',
      'Epic',
    ])

    for (const commitMessage of ['Add a', 'Nothing left']) await sync({ branchName: 'feature', commitMessage })
    expect(await onHost('log', '-1', '--format=%D: %s', '--name-only', '--decorate-refs=refs/heads/')).toBe(
      'feature: Add a\n\na.txt',
    )
    expect(await onHost('branch', '--show-current')).toBe('feature')
  })

  it('goes on when only the post-checkout hook fails', async () => {
    const { repository, run, inside, onHost, start, sync } = await openTab()
    run(repository.path, `printf '#!/bin/sh\nexit 1' > .git/hooks/post-checkout; chmod +x .git/hooks/post-checkout`)
    await start()
    await onHost('checkout', '-b', 'next')
    await start()
    expect(inside(STATE)).toBe('next\nChange README.md')
    await sync({ branchName: 'feature' })
    expect([inside(STATE), await onHost('branch', '--show-current')]).toEqual(['feature\nChange README.md', 'feature'])
  })

  it('never runs its hooks on the host', async () => {
    const { repository, inside, onHost, start, sync } = await openTab()
    repository.git('config', 'core.hooksPath', '.hooks')
    await start()
    inside(`mkdir .hooks; printf '#!/bin/sh\ntouch escaped' > .hooks/post-merge; chmod +x .hooks/*`)
    await sync({ commitMessage: 'Add a hook' })
    expect(await onHost('status', '--porcelain')).toBe('')
  })

  it('never moves a branch of the host that would lose something', async () => {
    const { bin, repository, inside, onHost, start, sync } = await openTab()
    await start()
    await repository.commit('release', { 'release.txt': '' })
    repository.git('checkout', 'main')
    await onHost('commit', '--allow-empty', '-m', 'From the host')
    const branches = () => repository.git('for-each-ref', 'refs/heads')
    const before = branches()

    for (const [checkout, failure] of [
      ['git commit --allow-empty -m Work', /^Divergent histories/],
      ['git checkout -b release', /^Divergent histories.*commits on the host/],
      ['git checkout --ignore-other-worktrees -B main', /^Divergent histories.*is checked out in/],
      ['git checkout -b +main', /Not a branch name/],
      ['git checkout --detach', /Sandbox returned empty branch name/],
    ] as const) {
      inside(checkout)
      await expect(sync()).rejects.toThrow(failure)
    }
    writeScript(join(bin, 'sbx'), 'exit 1')
    await expect(sync()).rejects.toThrow(/^Sandbox is not running/)
    expect(branches()).toBe(before)
  })

  it('asks before it moves a branch of the host', async () => {
    const { repository, inside, start, sync } = await openTab()
    await start()
    repository.git('branch', 'production')
    const moved: unknown[][] = []
    async function beforeMove(...move: unknown[]) {
      moved.push(move)
      if (move[0] === 'production') throw new Error('The user has refused it')
    }
    inside('git checkout -b fix; git commit --allow-empty -m Work')
    await sync({ beforeMove })
    inside('git commit --allow-empty -m More; git branch production')
    await expect(sync({ beforeMove, otherBranch: 'production' })).rejects.toThrow(/^The user has refused it/)
    inside('git checkout production')
    await expect(sync({ beforeMove })).rejects.toThrow(/^The user has refused it/)
    expect(moved).toEqual([
      ['fix', true],
      ['production', false],
      ['production', false],
    ])
    expect(repository.git('rev-parse', 'production')).toBe(repository.git('rev-parse', 'main'))
  })

  it("takes over origin's base, directly and through an epic, and leaves a conflict open", async () => {
    const { repository, tab, inside, start } = await openTab()
    repository.git('branch', 'epic/shop')
    addOrigin(repository)
    const base = { branch: 'main', ref: 'origin/main', isRemote: true }
    await start({ base })
    const syncUpstream = async (epicBranch?: string) =>
      (await syncUpstreamInSandbox(tab, DIRECTORY, { base, epicBranch, taskBranch: 'task', loginFor: () => undefined }))
        .status
    async function publish(name: string) {
      await repository.commit('main', { [name]: 'theirs' })
      repository.git('push', 'origin', 'main')
    }

    expect(await syncUpstream()).toBe('up_to_date')
    await publish('a.txt')
    expect([await syncUpstream('epic/shop'), inside('cat a.txt')]).toEqual(['merged', 'theirs'])
    expect(repository.git('rev-parse', 'origin/epic/shop')).toBe(repository.git('rev-parse', 'main'))
    await publish('b.txt')
    inside('echo ours > b.txt; git add b.txt; git commit -m Ours')
    expect([await syncUpstream(), inside('git status --porcelain')]).toEqual(['conflict', 'AA b.txt'])
  })
})
