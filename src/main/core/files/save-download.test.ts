import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { saveDownload } from './save-download'

it('saves inside the downloads folder and never overwrites a file', async () => {
  const home = temporaryFolder()
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', home)

  const first = await saveDownload('usage.xlsx', Buffer.from('first'))
  const second = await saveDownload('../usage.xlsx', Buffer.from('second'))

  expect([first, second].map((path) => [path, readFileSync(path, 'utf8')])).toEqual([
    [join(home, 'Downloads', 'usage.xlsx'), 'first'],
    [join(home, 'Downloads', 'usage (1).xlsx'), 'second'],
  ])
})
