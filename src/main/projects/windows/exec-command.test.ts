import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { startServer } from '../../../../test/builders/http-server'
import { createRepository } from '../../../../test/builders/repository'
import { execStartupCommand } from './exec-command'

const repository = mkdtempSync(join(tmpdir(), 'ivra-exec-'))
execFileSync('git', ['init', '-q', '-b', 'main'], { cwd: repository })
afterAll(() => rmSync(repository, { recursive: true }))

it.each([
  { program: 'sh', args: ['-c', 'true'], stderr: 'Program not allowed: sh' },
  { program: 'git', args: ['status'], stderr: 'Git subcommand not allowed: status' },
  {
    program: 'git',
    args: ['fetch', '--upload-pack=touch owned', '.'],
    stderr: 'Git option not allowed: --upload-pack=touch owned',
  },
  {
    program: 'git',
    args: ['push', '--e=touch owned', '.', 'HEAD'],
    stderr: 'Git option not allowed: --e=touch owned',
  },
])('refuses $program $args', async ({ program, args, stderr }) => {
  expect(await execStartupCommand(repository, program, args, () => undefined)).toEqual({
    stdout: '',
    stderr,
    exitCode: 1,
  })
  expect(existsSync(join(repository, 'owned'))).toBe(false)
})

it('gives up on a server that never answers, with and without the stored account, after one limit', async () => {
  const asked = vi.fn()
  const url = await startServer(asked)
  execFileSync('git', ['remote', 'add', 'origin', url], { cwd: repository })
  const login = { origin: new URL(url).origin, token: 'secret' }
  const result = await execStartupCommand(repository, 'git', ['fetch', 'origin'], () => login, { answerWithin: 1000 })
  const stderr = 'The server has not answered within 1 seconds'
  expect(result).toMatchObject({ exitCode: 1, hasTimedOut: true, stderr })
  expect(asked).toHaveBeenCalledOnce()
})

it('fetches without showing the progress', async () => {
  const origin = await createRepository()
  execFileSync('git', ['remote', 'add', 'upstream', `file://${origin.path}`], { cwd: repository })
  const { stderr, exitCode } = await execStartupCommand(repository, 'git', ['fetch', 'upstream'], () => undefined)
  expect([exitCode, stderr.split('\n')]).toEqual([
    0,
    [`From file://${origin.path}`, ' * [new branch]      main       -> upstream/main', ''],
  ])
})

it('answers with the output and the exit code of git', async () => {
  expect(await execStartupCommand(repository, 'git', ['branch', '--show-current'], () => undefined)).toEqual({
    stdout: 'main\n',
    stderr: '',
    exitCode: 0,
  })
  const failed = await execStartupCommand(repository, 'git', ['checkout', 'nowhere'], () => undefined)
  expect(failed).toMatchObject({ exitCode: 1, stderr: expect.stringContaining("pathspec 'nowhere' did not match") })
  expect(await execStartupCommand('/nowhere', 'git', ['branch'], () => undefined)).toMatchObject({ exitCode: 1 })
})
