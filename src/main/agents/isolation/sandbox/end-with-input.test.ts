import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, it } from 'vitest'
import { processesWith } from '../../../../../test/builders/processes'
import { endWithInput } from './end-with-input'

it.runIf(process.platform === 'linux').each([
  { end: 'a closed input', script: 'while :; do sleep 0.1; done' },
  { end: 'its own exit', script: 'exit 5' },
])('ends a server with the commands that it has started at $end', async ({ end, script }) => {
  const command = `sleep 3600.${process.pid}`
  const [program = '', ...args] = endWithInput([
    'sh',
    '-c',
    `trap 'exit 5' TERM; setsid ${command} & echo up; ${script}`,
  ])
  const server = spawn(program, args, { stdio: ['pipe', 'pipe', 'inherit'] })
  await once(server.stdout, 'data')
  if (end === 'a closed input') server.stdin.end()
  expect(await once(server, 'exit')).toEqual([5, null])
  await expect.poll(() => processesWith(command)).toEqual([])
})
