import { expect, it, vi } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { createProjectWithTools } from '../../../../test/builders/tool-calls'

/** A project with an open pull request into "main", and one into an epic's branch. */
async function openPullRequests() {
  const project = await createProjectWithTools()
  const { git } = project.repository
  git('branch', 'epic/ISSUE-1-shop')
  const { call, git: gitOfAda, worktreePath } = await project.openTab('Ada', 'worker')
  for (const base of ['main', 'epic/ISSUE-1-shop']) {
    const head = `work-for-${base.slice(0, 4)}`
    gitOfAda('checkout', '-b', head, base)
    writeFiles(worktreePath, { [`${head}.txt`]: '' })
    gitOfAda('add', '--all')
    gitOfAda('commit', '-m', 'Work')
    await call('create_pr', { title: `Into ${base}`, head, base, body: '' })
  }
  const asked = () => project.agentCalls.filter(([operation]) => operation === 'askToAllow')
  return { ...project, asked, files: () => git('ls-tree', '--name-only', 'main').split('\n') }
}

it("merges into the default branch with the user's word, and into others without", async () => {
  const { openTab, answerApproval, asked, files, connection, calls } = await openPullRequests()
  const { id, call } = await openTab('Rae', 'reviewer')
  await calls.updateTabSessionId({ tabId: id, sessionId: 'session' })

  answerApproval({ behavior: 'deny' })
  expect(await call('merge_pr', { pr_number: 1 })).toEqual({
    error: expect.stringContaining('The user has refused it'),
  })
  expect(files()).not.toContain('work-for-main.txt')
  expect(await call('merge_pr', { pr_number: 2 })).toMatchObject({ merged: true })
  expect(asked()).toEqual([['askToAllow', id, 'Merge', { number: 1, title: 'Into main', into: 'main' }]])

  answerApproval({ behavior: 'allow' })
  expect(await call('merge_pr', { pr_number: 1 })).toMatchObject({ merged: true })
  expect(files()).toContain('work-for-main.txt')
  expect(connection.queryAll('SELECT session_id, merged_prs FROM claude_session')).toEqual([
    { session_id: 'session', merged_prs: 2 },
  ])
})

it('keeps every other way into the default branch closed, until the user always allows it', async () => {
  const { openTab, answerApproval, asked, files } = await openPullRequests()
  const { call, git } = await openTab('Ada', 'worker')
  git('checkout', '-b', 'backdoor', 'work-for-main')
  answerApproval({ behavior: 'deny' })
  const pushes = [await call('push_branch', { remote_ref: 'main' }), await call('push_branch', { remote_ref: 'MAIN' })]
  for (const refused of [...pushes, await call('merge_pr', { pr_number: 1 })]) {
    expect(refused).toEqual({ error: expect.stringContaining('refused') })
  }
  expect(files()).not.toContain('work-for-main.txt')

  answerApproval({ behavior: 'allow', alwaysAllow: true })
  expect(await call('push_branch', { remote_ref: 'main' })).toMatchObject({ status: 'pushed' })
  const { call: callOfOther } = await openTab('Bob', 'worker')
  const questions = asked().length
  await callOfOther('merge_pr', { pr_number: 1 })
  expect(asked()).toHaveLength(questions)
})

it('asks nothing and merges nothing for a session that the user stops during the call', async () => {
  const { openTab, asked, files, presentRuns, providers } = await openPullRequests()
  const { id, call } = await openTab('Rae', 'reviewer')
  const { withSourceControl } = providers
  vi.spyOn(providers, 'withSourceControl').mockImplementation(async (...args) => {
    const answer = await withSourceControl(...args)
    presentRuns.delete(id)
    return answer
  })
  for (const pr_number of [1, 2]) {
    presentRuns.set(id, 'stopped')
    expect(await call('merge_pr', { pr_number })).toEqual({ error: expect.stringContaining('has been stopped') })
  }
  expect([asked(), files().includes('work-for-main.txt')]).toEqual([[], false])
})

it.each([
  { launch: { commandPath: 'commands/human-review.md' }, asksFor: [] },
  { launch: { commandPath: 'commands/run-config.md' }, asksFor: ['Merge'] },
  { launch: { commandPath: 'commands/collaborate.md' }, asksFor: ['Push', 'Merge'] },
  { launch: { commandPath: 'commands/human-review.md', isChosenByAgent: true }, asksFor: ['Push', 'Merge'] },
])('asks for $asksFor in a tab with $launch', async ({ launch, asksFor }) => {
  const { openTab, asked, calls } = await openPullRequests()
  const { id, call } = await openTab('Tab', 'admin')
  await calls.updateTabLaunchParams({ tabId: id, launchParams: JSON.stringify(launch) })
  await call('push_branch', { branch: 'work-for-main', remote_ref: 'main' })
  await call('merge_pr', { pr_number: 1 })
  expect(asked().map(([, , action]) => action)).toEqual(asksFor)
})
