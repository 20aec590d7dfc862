import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { recordingNewBranch } from '@main/projects'
import { expect, it, vi } from 'vitest'
import { remoteHosts } from '../../../../test/builders/remote-hosts'
import { Reply } from '../../../../test/builders/stand-in'
import { createProjectWithTools } from '../../../../test/builders/tool-calls'

const EPIC = 'epic/ISSUE-9-shop'

/** Ada works on issue 1 and Bob on nothing, in a project whose origin has branches of the user and of colleagues. */
async function setUp() {
  const [github, project] = await Promise.all([remoteHosts.github(), createProjectWithTools()])
  const { git, path } = project.repository
  const theirs = ['production', 'feature-x', 'patch-1', 'ISSUE-1-door', EPIC]
  git('push', '--quiet', github.hosted.path, 'main', ...theirs.map((branch) => `main:refs/heads/${branch}`))
  git('remote', 'add', 'origin', github.remoteUrl)
  await project.credentials.setCredential({ provider: 'github', credential: github.credential })
  git('branch', 'patch-1')
  git('fetch', '--quiet', github.hosted.path, '+refs/heads/*:refs/remotes/origin/*')
  // Ivra checks out the branch of a colleague's pull request when the user reviews it.
  await recordingNewBranch(project.connection, { name: 'feature-x', directory: path }, async () =>
    git('branch', 'feature-x', 'origin/feature-x'),
  )
  github.hosted.open({ head: 'patch-1', base: 'main', body: 'Ivra-Issue: ISSUE-1' })

  const [ada, bob] = [await project.openTab('Ada', 'worker', 1), await project.openTab('Bob', 'worker')]
  for (const { git } of [ada, bob]) git('commit', '--quiet', '--allow-empty', '-m', 'Work')
  const asked = () => project.agentCalls.filter(([operation]) => operation === 'askToAllow')
  return { ...project, github, hosted: github.hosted, ada, bob, asked }
}

it('asks before a push into branches that no agent has made', async () => {
  const { ada, bob, asked, answerApproval, hosted, handleRequest } = await setUp()
  const isGuarded = ({ id }: typeof ada, branch: string) => handleRequest('isGuardedBranch', { tab_id: id, branch })
  answerApproval({ behavior: 'deny' })
  const pushWithGit = (...refs: string[]) =>
    ada.git('-c', `remote.origin.pushurl=${hosted.path}`, 'push', '--quiet', 'origin', ...refs)
  pushWithGit('main:refs/heads/staging')
  ada.git('checkout', '--quiet', '-b', 'by-hand')
  pushWithGit('by-hand')
  // Created by a shell command, before which Claude Code's hook has asked.
  expect(await isGuarded(ada, 'from-shell')).toBe(false)
  pushWithGit('main:refs/heads/from-shell')
  ada.git('commit', '--quiet', '--allow-empty', '-m', 'More')
  const pushes = [
    // Both were created from this repository, but only one from Ada's checkout of it.
    { who: ada, into: 'staging', isAsked: true },
    { who: ada, into: 'by-hand', isAsked: false },
    { who: ada, into: 'from-shell', isAsked: false },
    { who: ada, into: 'production', isAsked: true },
    { who: ada, into: 'feature-x', isAsked: true },
    { who: bob, into: 'patch-1', isAsked: true },
    // The pull request of Ada's issue, and an earlier attempt at it.
    { who: ada, into: 'patch-1', isAsked: false },
    { who: ada, into: 'ISSUE-1-door', isAsked: false },
    { who: ada, into: EPIC, isAsked: false },
    // New, and later the work of an agent.
    { who: ada, into: 'fix-login', isAsked: false },
    { who: bob, into: 'fix-login', isAsked: false },
  ]
  const seen = []
  for (const { who, into } of pushes) {
    const before = asked().length
    // Bob goes on from Ada's commit.
    if (who === bob && into === 'fix-login') bob.git('reset', '--quiet', '--hard', 'by-hand')
    if (who === bob) bob.git('commit', '--quiet', '--allow-empty', '-m', 'More')
    const { status } = await who.call('push_branch', { remote_ref: into })
    const isAsked = asked().length > before
    expect([into, status]).toEqual([into, isAsked ? undefined : 'pushed'])
    expect([into, await isGuarded(who, into)]).toEqual([into, isAsked])
    seen.push({ who, into, isAsked })
  }
  expect(seen).toEqual(pushes)

  const sync = { has_remotes: true, epic_branch: 'production', task_branch: ada.baseBranch }
  expect(await ada.call('sync_upstream', sync)).toEqual({ error: expect.stringContaining('refused') })
  expect(hosted.headOf('production')).toBe(hosted.headOf('main'))
  expect(asked().at(-1)).toMatchObject(['askToAllow', ada.id, 'Push', { into: 'production' }])
}, 60_000)

it('asks about no push into a branch that origin protects, once the agent knows it', async () => {
  const { ada, bob, asked, hosted, presentRuns, answerApproval } = await setUp()
  answerApproval({ behavior: 'allow' })
  const hook = join(hosted.path, 'hooks', 'pre-receive')
  mkdirSync(dirname(hook), { recursive: true })
  const refuse = (reason: string) => writeFileSync(hook, `#!/bin/sh\necho ${reason}\nexit 1\n`, { mode: 0o755 })
  /** The tool's answer, and how often the user has been asked by then. */
  const pushToMain = async ({ call }: typeof ada) => [await call('push_branch', { remote_ref: 'main' }), asked().length]
  const failed = (reason: string) => ({ error: expect.stringContaining(reason) })

  // This says nothing about the commits of others.
  refuse('price.ts contains a password')
  expect(await pushToMain(ada)).toEqual([failed('a password'), 1])
  refuse('Changes must be made through a pull request')
  expect(await pushToMain(ada)).toEqual([failed('must be made'), 2])
  expect(await pushToMain(bob)).toEqual([failed('origin has refused'), 2])
  presentRuns.set(ada.id, 'next')
  expect(await pushToMain(ada)).toEqual([failed('origin has refused'), 2])

  // The user has lifted the protection.
  rmSync(hook)
  expect(await pushToMain(bob)).toEqual([expect.objectContaining({ status: 'pushed' }), 3])
}, 60_000)

it("merges into branches of others with the user's word, and never deletes them", async () => {
  const { ada, bob, asked, answerApproval, hosted, connection, handleRequest } = await setUp()
  // The user has allowed this for the default branch only.
  connection.run('UPDATE repositories SET agents_may_merge = 1')
  await ada.call('push_branch', { remote_ref: 'fix-login' })
  const open = async (head: string, base: string) =>
    (await ada.call('create_pr', { title: `From ${head}`, head, base, body: '', issue_number: 1 })).number
  const merge = async (pr_number: number, { call } = ada) => call('merge_pr', { pr_number, delete_branch: true })

  answerApproval({ behavior: 'deny' })
  const intoProduction = await open('fix-login', 'production')
  expect(await merge(intoProduction)).toEqual({ error: expect.stringContaining('refused') })
  answerApproval({ behavior: 'allow', alwaysAllow: true })
  expect(await merge(intoProduction)).toMatchObject({ merged: true })
  expect(hosted.headOf('fix-login')).toBeUndefined()
  // Ivra on another computer has made it for Ada's issue.
  expect(await merge(await open('ISSUE-1-door', EPIC))).toMatchObject({ merged: true })
  expect(hosted.headOf('ISSUE-1-door')).toBeUndefined()

  expect(await merge(await open('production', EPIC))).toEqual({
    merged: true,
    message: expect.stringContaining('did not delete the branch production'),
  })
  expect(hosted.headOf('production')).toBeDefined()
  expect(asked()).toHaveLength(2)

  // "Always" holds for this agent and this branch, and a pull request does not make its branch the agent's.
  await ada.call('push_branch', { remote_ref: 'production' })
  expect(asked()).toHaveLength(2)
  expect(await handleRequest('isGuardedBranch', { tab_id: ada.id, branch: 'production' })).toBe(false)
  answerApproval({ behavior: 'deny' })
  const refusal = { error: expect.stringContaining('Push the work to a branch of your own') }
  expect(await bob.call('push_branch', { remote_ref: 'production' })).toEqual(refusal)
  await ada.call('push_branch', { remote_ref: 'feature-x' })
  expect(asked()).toHaveLength(4)
}, 60_000)

it("asks once about the branch of an issue's own pull request, and never about a push that brings nothing", async () => {
  const { ada, bob, calls, openTab, asked, answerApproval, repository, hosted } = await setUp()
  await calls.updateTab({ tabId: bob.id, dispatchedIssueNumber: '1' })
  const [cyd, dan] = [await openTab('Cyd', 'worker', 1), await openTab('Dan', 'worker', 2)]
  for (const remote_ref of ['main', 'feature-x']) {
    expect(await ada.call('push_branch', { branch: 'patch-1', remote_ref })).toMatchObject({ status: 'up_to_date' })
  }
  repository.git('branch', 'behind', 'main')
  const newer = repository.git('commit-tree', 'main^{tree}', '-p', 'main', '-m', 'Newer')
  repository.git('push', '--quiet', hosted.path, `${newer}:refs/heads/behind`)
  const advice = expect.stringContaining('Merge origin/behind into it')
  expect(await ada.call('push_branch', { branch: 'behind' })).toEqual({ error: advice })
  expect(asked()).toEqual([])

  await ada.call('create_issue', { title: 'Door', body: '', status: 'In Progress' })
  ada.git('checkout', '--quiet', 'feature-x')
  ada.git('commit', '--quiet', '--allow-empty', '-m', 'Door')
  const pr = { pr_title: 'ISSUE-1 - Door', pr_head: 'feature-x', pr_body: '', handoff_body: '' }
  expect(await ada.call('submit_work', { issue_number: 1, ...pr, status: 'AI Review' })).not.toHaveProperty('error')

  answerApproval({ behavior: 'allow', alwaysAllow: true })
  for (const [{ call, git }, remote_ref] of [
    [bob, 'feature-x'],
    [cyd, 'feature-x'],
    [dan, 'feature-x'],
    [cyd, 'production'],
  ] as const) {
    git('reset', '--quiet', '--hard', 'origin/feature-x')
    git('commit', '--quiet', '--allow-empty', '-m', 'More')
    expect(await call('push_branch', { remote_ref })).toMatchObject({ status: 'pushed' })
  }
  expect(asked().map(([, id, , details]) => [id, details])).toEqual([
    [ada.id, expect.objectContaining({ into: 'feature-x', forIssue: true })],
    [bob.id, expect.objectContaining({ into: 'feature-x', forIssue: true })],
    [dan.id, expect.objectContaining({ into: 'feature-x', forSession: true })],
    [cyd.id, expect.objectContaining({ into: 'production', forSession: true })],
  ])
}, 60_000)

it('lets an agent change the branches that it has created in a project without an origin', async () => {
  const { openTab, repository, agentCalls } = await createProjectWithTools()
  vi.stubEnv('GIT_COMMITTER_DATE', '2026-01-02T03:04:05Z')
  repository.git('branch', 'production')
  vi.unstubAllEnvs()
  const { call, git } = await openTab('Ada', 'worker')
  for (const branch of ['checkout production', 'checkout -b shop', 'checkout -b part']) git(...branch.split(' '))
  git('commit', '--quiet', '--allow-empty', '-m', 'Work')
  for (const remote_ref of ['shop', 'production']) await call('push_branch', { remote_ref })
  expect(agentCalls.map(([, , , details]) => details)).toMatchObject([{ into: 'production' }])
})

it("takes a branch of origin that an agent has only checked out for others', also without an account at its host", async () => {
  const { openTab, repository, handleRequest } = await createProjectWithTools()
  const { id, git } = await openTab('Ada', 'worker')
  repository.git('remote', 'add', 'origin', repository.path)
  repository.git('update-ref', 'refs/remotes/origin/production', 'main')
  git('checkout', '--quiet', 'production')
  git('checkout', '--quiet', '-b', 'shop')
  const ask = (branch: string) => handleRequest('isGuardedBranch', { tab_id: id, branch })
  expect([await ask('production'), await ask('shop')]).toEqual([true, false])
})

it('pushes while the API of the host is down', async () => {
  const { ada, asked, github } = await setUp()
  github.intercept(({ path }) => path.includes('/pulls') && new Reply(500))
  expect(await ada.call('push_branch', { remote_ref: 'fix-login' })).toMatchObject({ status: 'pushed' })
  expect(asked()).toEqual([])
  // Without the pull requests, the user has to say that it is the one of Ada's issue.
  expect(await ada.call('push_branch', { remote_ref: 'patch-1' })).toMatchObject({ status: 'pushed' })
  expect(asked()).toHaveLength(1)
})

it('asks only once for a push from a sandbox, which first moves the branch of the host', async () => {
  const { openTab, repository, isolation, agentCalls, answerApproval } = await createProjectWithTools()
  const { call } = await openTab('Ada', 'worker')
  repository.git('branch', 'production')
  vi.spyOn(isolation.sandboxes, 'syncFromSandbox').mockImplementation(async ({ otherBranch = '', beforeMove }) => {
    await beforeMove?.(otherBranch, otherBranch === 'fix')
    return 'done'
  })
  for (const branch of ['fix', 'production']) {
    repository.git('branch', '--force', branch)
    await call('push_branch', { branch, remote_ref: branch })
  }
  expect(agentCalls.map(([, , action, details]) => [action, details])).toEqual([
    ['Push', { branch: 'production', into: 'production', forSession: true }],
  ])
  answerApproval({ behavior: 'deny' })
  expect(await call('push_branch', { branch: 'production' })).toEqual({ error: expect.stringContaining('refused') })
})
