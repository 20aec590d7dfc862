import { expect, it } from 'vitest'
import { remoteHosts } from '../../../../test/builders/remote-hosts'
import { createProjectWithTools } from '../../../../test/builders/tool-calls'

it("asks before a push publishes the user's own commits, whatever the user has allowed before", async () => {
  const [github, project] = await Promise.all([remoteHosts.github(), createProjectWithTools()])
  const { repository, openTab, answerApproval, agentCalls, connection } = project
  const { git } = repository
  git('remote', 'add', 'origin', github.hosted.path)
  git('push', '--quiet', 'origin', 'main')
  git('remote', 'set-url', 'origin', github.remoteUrl)
  await project.credentials.setCredential({ provider: 'github', credential: github.credential })
  connection.run('UPDATE repositories SET agents_may_merge = 1')

  const worker = await openTab('Ada', 'worker')
  worker.git('checkout', '--quiet', '-b', 'ISSUE-1-door')
  worker.git('commit', '--quiet', '--allow-empty', '-m', 'Paint the door')
  // The user commits on a branch of their own, and later on the one that an agent is to change.
  git('checkout', '--quiet', '-b', 'private')
  git('commit', '--quiet', '--allow-empty', '-m', 'Secret plans')
  git('checkout', '--quiet', 'main')
  git('commit', '--quiet', '--allow-empty', '-m', 'Unfinished')
  git('commit', '--quiet', '--allow-empty', '-m', 'Share the permissions')

  answerApproval({ behavior: 'deny' })
  const admin = await openTab('Permissions', 'admin')
  connection.run('UPDATE repository_window_tab SET worktree_path = NULL WHERE id = ?', admin.id)
  const refused = { error: expect.stringContaining('refused it. The push would publish') }
  expect(await worker.call('push_branch')).toMatchObject({ status: 'pushed' })
  expect(await worker.call('push_branch', { branch: 'private' })).toEqual(refused)
  const epic = { has_remotes: true, epic_branch: 'private', task_branch: 'ISSUE-1-door' }
  expect(await worker.call('sync_upstream', epic)).toEqual(refused)
  expect(await admin.call('push_branch', { branch: 'main' })).toEqual(refused)
  expect(agentCalls.map(([, , , details]) => details)).toEqual([
    { branch: 'private', into: 'private', privateCommits: 1 },
    { branch: 'private', into: 'private', privateCommits: 1 },
    { branch: 'main', into: 'main', privateCommits: 1 },
  ])

  git('push', '--quiet', github.hosted.path, 'main~1:refs/heads/main')
  git('update-ref', 'refs/remotes/origin/main', 'main~1')
  expect(await admin.call('push_branch', { branch: 'main' })).toMatchObject({ status: 'pushed' })
  expect(github.hosted.git('log', '--format=%s', '--all').split('\n')).not.toContain('Secret plans')
})
