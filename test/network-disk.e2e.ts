import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, it } from 'vitest'
import { createHeldDisk } from './builders/held-disk'
import { createPlaceWithProjects } from './builders/open-projects'
import { startProgram } from './builders/program'
import { reload } from './builders/terminal'

it('opens and runs other projects while the disk of one does not answer, and that one when it is back', async () => {
  const place = await createPlaceWithProjects(['shop', 'remote'])
  const database = new Database(join(place.dataDir, 'havrindel.db'))
  const directoryOf = database.prepare('SELECT directory_path FROM repositories WHERE id = ?').pluck()
  const [shopFolder, remoteFolder] = ['shop', 'remote'].map((id) => directoryOf.get(id) as string)
  // The start begins with the project that was used last.
  database.exec("UPDATE repositories SET last_opened_at = datetime('now') WHERE id = 'remote'")
  const disk = createHeldDisk(place, remoteFolder ?? '')

  await disk.takeAway()
  const { window } = await startProgram({ ...place, env: disk.env })
  const [shop, remote] = [await window('/repository/shop'), await window('/repository/remote')]
  const banner = remote.getByText(`Waiting for ${remoteFolder}`)
  await shop.getByRole('navigation').waitFor()
  await banner.waitFor()
  expect(await remote.getByRole('navigation').count()).toBe(0)
  disk.bringBack()
  await remote.getByRole('navigation').getByText('Agent', { exact: true }).waitFor()
  await banner.waitFor({ state: 'hidden' })

  await disk.takeAway()
  await banner.waitFor()
  await reload(remote)
  const base = await shop.evaluate((folder) => WindowBridge.git.getWorkBase(folder), shopFolder ?? '')
  expect(base).toMatchObject({ branch: 'main' })
  await banner.waitFor()
  disk.bringBack()
  await remote.getByRole('navigation').getByText('Agent', { exact: true }).waitFor()
})
