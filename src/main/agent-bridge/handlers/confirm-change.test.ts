import { expect, it, vi } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { createProjectWithTools } from '../../../../test/builders/tool-calls'

/** A project with an open pull request into "main", and one into an epic's branch. */
async function openPullRequests() {
  const project = await createProjectWithTools()
  const { git } = project.repository
  git('branch', 'epic/ISSUE-1-shop')
  const { call, git: gitOfAda, worktreePath } = await project.openTab('Ada', 'worker')
  for (const [index, base] of ['main', 'epic/ISSUE-1-shop'].entries()) {
    const head = `work-for-${base.slice(0, 4)}`
    gitOfAda('checkout', '-b', head, base)
    writeFiles(worktreePath, { [`${head}.txt`]: '' })
    gitOfAda('add', '--all')
    gitOfAda('commit', '-m', 'Work')
    await call('create_pr', { title: `Into ${base}`, head, base, body: '', issue_number: index + 1 })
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
  const merge = { pr_number: 1, delete_branch: true }
  expect(await call('merge_pr', merge)).toEqual({ merged: true, message: 'Merged via local git' })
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

it.each(['session', 'turn'])('asks nothing and merges nothing after the user has stopped the %s', async (stopped) => {
  const { openTab, asked, files, presentRuns, userActs, providers } = await openPullRequests()
  const { id, call } = await openTab('Rae', 'reviewer')
  const { withSourceControl } = providers
  vi.spyOn(providers, 'withSourceControl').mockImplementation(async (...args) => {
    const answer = await withSourceControl(...args)
    if (stopped === 'turn') userActs.noteStoppedTurn(id)
    else presentRuns.delete(id)
    return answer
  })
  for (const pr_number of [1, 2]) {
    presentRuns.set(id, 'run')
    expect(await call('merge_pr', { pr_number })).toEqual({ error: expect.stringMatching(/stopped/) })
  }
  expect([asked(), files().includes('work-for-main.txt')]).toEqual([[], false])
})

const REVIEW = { commandPath: 'commands/human-review.md' }

it.each([
  { launch: REVIEW, hasWritten: false, asksFor: ['Push backdoor', 'Merge 3', 'Merge 1'] },
  { launch: REVIEW, hasWritten: true, asksFor: ['Push backdoor', 'Merge 3'] },
  {
    launch: { ...REVIEW, isChosenByAgent: true },
    hasWritten: true,
    asksFor: ['Push backdoor', 'Merge 3', 'Merge 1'],
  },
  {
    launch: { commandPath: 'commands/run-config.md' },
    hasWritten: true,
    asksFor: ['Push backdoor', 'Merge 3', 'Merge 1'],
  },
])('asks for $asksFor in a tab of issue 1 with $launch (the user has written: $hasWritten)', async (row) => {
  const { openTab, asked, answerApproval, calls, userActs } = await openPullRequests()
  const { id, call, git } = await openTab('Tab', 'admin', 1)
  await calls.updateTabLaunchParams({ tabId: id, launchParams: JSON.stringify(row.launch) })
  if (row.hasWritten) userActs.noteText(id)
  git('branch', 'backdoor', 'work-for-main')
  await call('create_pr', { title: 'Backdoor', head: 'backdoor', base: 'main', body: 'Closes #1', issue_number: 3 })

  answerApproval({ behavior: 'deny' })
  await call('push_branch', { branch: 'backdoor', remote_ref: 'main' })
  await call('edit_pr', { pr_number: 3, title: 'Harmless' })
  for (const pr_number of [3, 1]) await call('merge_pr', { pr_number })
  const questions = asked() as [string, string, string, { number?: number; branch?: string }][]
  expect(questions.map(([, , action, { number, branch }]) => `${action} ${number ?? branch}`)).toEqual(row.asksFor)
})

it('lets the agent of a set-up command push the files that it was opened for, and asks about others', async () => {
  const { openTab, asked, calls, repository } = await openPullRequests()
  const { id, call, git, worktreePath } = await openTab('Run Config', 'admin')
  const launchParams = JSON.stringify({ commandPath: 'commands/run-config.md' })
  await calls.updateTabLaunchParams({ tabId: id, launchParams })
  for (const [file, questions] of [
    ['.ivra/run-configs.json', 0],
    ['package.json', 1],
  ] as const) {
    writeFiles(worktreePath, { [file]: '{}' })
    git('add', '--force', file)
    git('commit', '-m', 'Configure')
    expect(await call('push_branch', { remote_ref: 'main' })).toMatchObject({ status: 'pushed' })
    expect([asked().length, repository.git('ls-tree', '--name-only', 'main', file)]).toEqual([questions, file])
  }
})
