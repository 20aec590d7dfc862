import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { temporaryFolder } from '../../../test/builders/temporary-folder'
import { registerUrlScheme } from './url-scheme'

afterEach(() => void vi.unstubAllEnvs())

it.for([
  { desktop: 'that xdg-open does not know', opener: 'xdg-open', args: [] },
  { desktop: 'such as GNOME', opener: 'gio', args: ['open'] },
])('gets links on a desktop $desktop', async ({ opener, args }, { skip }) => {
  skip(spawnSync(opener, ['--version']).error !== undefined)
  const home = temporaryFolder()
  const desktop = {
    XDG_DATA_HOME: home,
    XDG_CONFIG_HOME: home,
    XDG_CURRENT_DESKTOP: 'i3',
    DISPLAY: ':0',
    BROWSER: 'false',
  }
  for (const [name, value] of Object.entries(desktop)) vi.stubEnv(name, value)
  const folder = join(home, `Max's "own" 100% $HOME`)
  mkdirSync(folder)
  const program = join(folder, 'program.mjs')
  const received = join(home, 'received.json')
  writeFileSync(
    program,
    `import { renameSync, writeFileSync } from 'node:fs'
    writeFileSync('${received}.new', JSON.stringify(process.argv.slice(2)))
    renameSync('${received}.new', '${received}')`,
  )
  vi.spyOn(process, 'argv', 'get').mockReturnValue([process.execPath, program])
  await registerUrlScheme('ivra', 'Ivra', ['--data-dir', folder])

  const link = 'ivra://auth/jira/callback?code=c&state=s'
  execFileSync(opener, [...args, link], { stdio: 'ignore' })
  // `gio` does not wait for the program.
  const text = await vi.waitFor(() => readFileSync(received, 'utf8'), 10_000)
  expect(JSON.parse(text)).toEqual(['--data-dir', folder, link])
})
