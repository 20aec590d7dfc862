import { expect, it, onTestFinished, vi } from 'vitest'
import { runProgram } from './run-program'

const shell = (script: string, timeout = 0, input?: string) =>
  runProgram({ program: 'sh', args: ['-c', script], options: { timeout }, input })

it('tells how a program has ended', async () => {
  expect(await shell('cat; echo warning >&2', 0, 'grün')).toMatchObject({ stdout: 'grün', stderr: 'warning\n' })
  expect(await shell('echo half; exit 3')).toMatchObject({ stdout: 'half\n', error: { code: 3, killed: false } })
  expect(await shell('sleep 5', 50)).toMatchObject({ error: { killed: true } })
  const missing = runProgram({ program: 'no-such-program', args: [], options: {} })
  expect(await missing).toMatchObject({ error: { code: 'ENOENT', message: 'spawn no-such-program ENOENT' } })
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
})
