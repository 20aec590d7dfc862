import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { remoteHosts } from '../../../../test/builders/remote-hosts'
import { createProjectWithTools } from '../../../../test/builders/tool-calls'

it("asks before a push runs the project's hook, only once the user has refused the agent a command", async () => {
  const [github, project] = await Promise.all([remoteHosts.github(), createProjectWithTools()])
  const { openTab, repository, userActs, answerApproval, agentCalls } = project
  repository.git('remote', 'add', 'origin', github.hosted.path)
  repository.git('push', '--quiet', 'origin', 'main')
  repository.git('remote', 'set-url', 'origin', github.remoteUrl)
  await project.credentials.setCredential({ provider: 'github', credential: github.credential })
  writeFileSync(join(repository.path, '.git', 'hooks', 'pre-push'), '#!/bin/sh\ntouch has-run\n', { mode: 0o755 })
  const { id, worktreePath, call, git } = await openTab('Ada', 'worker')
  const push = async () => {
    git('clean', '--force')
    git('commit', '--allow-empty', '--message=Work')
    const { status, error } = await call('push_branch')
    return { status, error, hasRun: existsSync(join(worktreePath, 'has-run')) }
  }
  expect(await push()).toEqual({ status: 'pushed', hasRun: true })
  expect(agentCalls).toEqual([])

  userActs.noteRefusal(id, 'Bash')
  answerApproval({ behavior: 'deny' })
  expect(await push()).toEqual({ error: expect.stringContaining('git hooks (pre-push)'), hasRun: false })
  answerApproval({ behavior: 'allow' })
  expect(await push()).toEqual({ status: 'pushed', hasRun: true })
  expect(userActs.hasRefusedCommand(id)).toBe(false)

  // The hooks of Git LFS, and those of Husky without a script, start no program of the project.
  userActs.noteRefusal(id, 'Bash')
  const lfs = `#!/bin/sh\ncommand -v git-lfs >/dev/null 2>&1 || { echo >&2 "Not found"; exit 0; }\ngit lfs pre-push "$@"\n`
  writeFileSync(join(repository.path, '.git', 'hooks', 'pre-push'), lfs)
  expect(await push()).toMatchObject({ status: 'pushed' })
  repository.git('config', 'core.hooksPath', '.husky/_')
  writeFiles(worktreePath, { '.husky/_/pre-push': '. "$(dirname "$0")/h"', '.husky/pre-commit': 'npm test' })
  expect(await push()).toMatchObject({ status: 'pushed' })

  repository.git('config', 'hook.own.command', 'npm test')
  repository.git('config', 'hook.own.event', 'pre-push')
  answerApproval({ behavior: 'deny' })
  expect(await push()).toMatchObject({ error: expect.stringContaining('git hooks (pre-push)') })
  expect(agentCalls).toEqual(Array(3).fill(['askToAllow', id, 'Run hooks', { hooks: 'pre-push' }, []]))
})
