import { mkdirSync } from 'node:fs'
import { parse } from 'node:path'
import { expect, it, vi } from 'vitest'
import { temporaryFolder } from '../../../test/builders/temporary-folder'
import { listDrives, listFolders } from './list-folders'

it('offers the other drives at the root of a drive on Windows', async () => {
  const isDrive = async (path: string) => ['C:\\', 'D:\\'].includes(path)
  const hangingAtC = vi.fn((path: string) => (path === 'C:\\' ? new Promise<boolean>(() => {}) : isDrive(path)))
  const inTwoWindows = [listDrives('win32', isDrive), listDrives('win32', isDrive)]
  for (const drives of await Promise.all(inTwoWindows)) expect(drives).toEqual(['C:\\', 'D:\\'])
  for (let time = 1; time <= 2; time++) expect(await listDrives('win32', hangingAtC)).toEqual(['D:\\'])
  expect(hangingAtC.mock.calls.filter(([path]) => path === 'C:\\')).toHaveLength(1)

  const { root } = parse(temporaryFolder())
  const { folders, parent } = await listFolders(root, undefined, async () => [root, 'D:\\'])
  expect([folders[0], parent]).toEqual([{ name: 'D:\\', path: 'D:\\' }, undefined])
})

it('takes a path in quotation marks, as Windows copies it', async () => {
  const folder = temporaryFolder()
  mkdirSync(`${folder}/My Projects/shop`, { recursive: true })
  const listing = await listFolders(`"${folder}/My Projects"`)
  expect(listing).toMatchObject({ folders: [{ name: 'shop' }] })
  expect(listing.problem).toBeUndefined()
})
