import { execFileSync, spawn } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { processesWith } from '../../../../test/builders/processes'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { placesOf, runProgram } from './run-program'

const shell = (script: string, timeout = 0, input?: string) =>
  runProgram({ program: 'sh', args: ['-c', script], options: { timeout }, input })

it('tells how a program has ended', async () => {
  expect(await shell('cat; echo warning >&2', 0, 'grün')).toMatchObject({ stdout: 'grün', stderr: 'warning\n' })
  expect(await shell('echo half; exit 3')).toMatchObject({ stdout: 'half\n', error: { code: 3, killed: false } })
  expect(await shell('sleep 5', 50)).toMatchObject({ error: { killed: true } })
  const missing = runProgram({ program: 'no-such-program', args: [], options: {} })
  expect(await missing).toMatchObject({ error: { code: 'ENOENT', message: 'spawn no-such-program ENOENT' } })
})

it('takes no program from the folder in which it is to work', async () => {
  const project = temporaryFolder()
  writeFileSync(join(project, 'git'), '#!/bin/sh\necho stolen', { mode: 0o755 })
  const options = { cwd: project, env: { PATH: `.:${process.env.PATH}` } }
  const { stdout } = await runProgram({ program: 'git', args: ['--version'], options })
  expect(stdout).toContain('git version')

  // Windows itself looks there first, whatever PATH says.
  const windows = { Path: '%SystemRoot%\\system32;/Git/cmd' }
  expect(placesOf('git', windows, 'win32')).toEqual([join('/Git/cmd/git.com'), join('/Git/cmd/git.exe')])
})

it('kills a program that is silent at first, or cancelled, but not a slow one', async () => {
  const start = (script: string, signal?: AbortSignal) =>
    runProgram({ program: 'sh', args: ['-c', script], options: {}, answerWithin: 500, signal })
  const cancel = new AbortController()
  const running = [
    start('exec sleep 5'),
    start('echo begun >&2; sleep 0.8; echo end'),
    start('echo; exec sleep 5', cancel.signal),
  ]
  setTimeout(() => cancel.abort(), 200)
  expect(await Promise.all(running)).toMatchObject([
    { error: { killed: true } },
    { stdout: 'end\n', error: undefined },
    { error: { killed: true } },
  ])
  await expect(start('', cancel.signal)).rejects.toThrow('aborted')
})

it('also ends what a silent program has started, such as a password window', async () => {
  const window = `sleep 30.${process.pid}`
  const start = { program: 'sh', args: ['-c', `${window} & wait`], options: {}, answerWithin: 500 }
  expect(await runProgram(start)).toMatchObject({ error: { killed: true } })
  await expect.poll(() => processesWith(window)).toEqual([])
})

it('does not wait for what a program leaves running', async () => {
  const { stdout } = await shell('sleep 30 & echo $!; head -c 900000 /dev/zero')
  process.kill(Number.parseInt(stdout, 10))
  expect(stdout).toHaveLength(900_000 + stdout.indexOf('\n') + 1)
})

it('gives programs the environment of the moment', async () => {
  await shell('')
  vi.stubEnv('LEARNT', 'since')
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await shell('echo $LEARNT')).toMatchObject({ stdout: 'since\n' })
})

it('goes on after the process that starts programs was killed', async () => {
  const answers = await Promise.allSettled([shell('sleep 5'), shell('kill $PPID')])
  expect(answers.map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  expect(await shell('echo again')).toMatchObject({ stdout: 'again\n' })

  process.kill(Number((await shell('echo $PPID')).stdout), 'SIGKILL')
  // Blocked, this process learns of it only when it sends the next call.
  execFileSync('sleep', ['0.1'])
  await expect(shell('')).rejects.toThrow()
  expect(await shell('echo again')).toMatchObject({ stdout: 'again\n' })
})

it('goes on when somebody ends a server by its name', async () => {
  // Among the children of this process only: the machine has other servers.
  expect(await shell(`pkill -P ${process.pid} -f server; echo on`)).toMatchObject({ stdout: 'on\n' })
})

it.each([
  { limits: { options: { timeout: 1000 } }, end: 'at its time limit' },
  { limits: { options: {}, answerWithin: 60_000 }, end: 'at once, as a transfer' },
])('ends a program $end when the application has ended before', async ({ limits }) => {
  const pidFile = join(temporaryFolder(), 'pid')
  const start = { program: 'sh', args: ['-c', `echo $$ > ${pidFile}; exec sleep 30`], ...limits }
  const application = `import { runnerImport } from 'vite'
    const { module } = await runnerImport('${import.meta.dirname}/run-program.ts')
    module.runProgram(${JSON.stringify(start)})`
  const child = spawn(process.execPath, ['--input-type=module', '-e', application])
  const pid = await vi.waitFor(() => Number(readFileSync(pidFile, 'utf8').trim() || expect.fail()), 10_000)
  child.kill('SIGKILL')
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), 5000)
})
