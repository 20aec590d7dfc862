import { syncIvraDirectory } from '@main/projects/workflow'
import { expect, it } from 'vitest'
import { createRepository } from '../../../../test/builders/repository'
import { isShippedFile, SHIPPED_FILES } from './shipped-files'

it('recognises the files of this version', async () => {
  const { path } = await createRepository()
  await syncIvraDirectory({ directoryPath: path, resourcesPath: 'resources' })
  expect(SHIPPED_FILES.filter((file) => !isShippedFile(path, file))).toEqual([])
})
