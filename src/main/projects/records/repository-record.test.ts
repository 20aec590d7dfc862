import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathExists } from '@main/core/files/path-exists'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createRepository } from '../../../../test/builders/repository'
import { type RepositoryRow, repositoryRowToMessage } from './repository-record'

it('finds a project whose disk answers each lookup too late', async () => {
  const { path } = await createRepository()
  const mark = `${path}.away`
  vi.stubEnv('HELD_DISK', path)
  vi.stubEnv('NODE_OPTIONS', `--require ${join(import.meta.dirname, '../../../../test/builders/held-disk.cjs')}`)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(mark, { force: true })
  })
  const row = { directory_path: path, created_at: '' } as RepositoryRow
  const isFound = async () => (await repositoryRowToMessage(row)).directoryExists

  writeFileSync(mark, '')
  expect(await isFound()).toBe(false)
  rmSync(mark)
  await pathExists(path)
  writeFileSync(mark, '')
  await expect.poll(isFound).toBe(true)
})
