import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { watchWorkflow } from './watch-workflow'

it('reports a workflow file that is created, and one that an editor replaces', async () => {
  const folder = temporaryFolder()
  const onChange = vi.fn()
  onTestFinished(watchWorkflow(folder, onChange))
  const reported = (count: number) => vi.waitFor(() => expect(onChange).toHaveBeenCalledTimes(count), 10_000)
  // The first look finds no file, which is no change.
  await new Promise((resolve) => setTimeout(resolve, 100))
  writeFiles(folder, { '.ivra/workflows.json': '{}' })
  await reported(1)
  writeFiles(folder, { '.ivra/new': '{ }' })
  renameSync(join(folder, '.ivra/new'), join(folder, '.ivra/workflows.json'))
  await reported(2)
}, 20_000)
