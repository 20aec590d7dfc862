import { execFileSync } from 'node:child_process'
import { tmpdir } from 'node:os'
import { expect, it } from 'vitest'
import { pathExists, pathExistsNow } from './path-exists'

it('tells whether a path exists, and goes on after one that cannot be', async () => {
  const paths = ['no\0path', tmpdir(), '/no/such/path']
  expect(await Promise.all(paths.map(pathExists))).toEqual([false, true, false])
})

it('takes no disk for silent because this process was busy', async () => {
  const answer = pathExistsNow(tmpdir())
  execFileSync('sleep', ['1.2'])
  expect(await answer).toBe(true)
})
