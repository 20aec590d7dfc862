import { expect, it } from 'vitest'
import { createRepository } from '../../../../test/builders/repository'
import { savePastedImages } from './pasted-images'

it("keeps pasted pictures out of git also in the user's own checkout", async () => {
  const { path, git } = await createRepository()
  expect(savePastedImages(path, 'tab', [{ mimeType: 'image/png', base64: 'AAAA' }])).toHaveLength(1)
  expect(git('status', '--porcelain')).toBe('')
})
