import { execFileSync, spawnSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { temporaryFolder } from '../../../test/builders/temporary-folder'
import { registerUrlScheme } from './url-scheme'

afterEach(() => void vi.unstubAllEnvs())

it.skipIf(spawnSync('xdg-open', ['--version']).error)(
  'gets links on a desktop that xdg-open does not know',
  async () => {
    const folder = temporaryFolder()
    const desktop = {
      XDG_DATA_HOME: folder,
      XDG_CONFIG_HOME: folder,
      XDG_CURRENT_DESKTOP: 'i3',
      DISPLAY: ':0',
      BROWSER: 'false',
    }
    for (const [name, value] of Object.entries(desktop)) vi.stubEnv(name, value)
    const program = join(folder, 'program.mjs')
    const received = join(folder, 'received.json')
    writeFileSync(
      program,
      `import { writeFileSync } from 'node:fs'
    writeFileSync(${JSON.stringify(received)}, JSON.stringify(process.argv.slice(2)))`,
    )
    vi.spyOn(process, 'argv', 'get').mockReturnValue([process.execPath, program])
    await registerUrlScheme('ivra', 'Ivra', ['--data-dir', folder])

    const link = 'ivra://auth/jira/callback?code=c&state=s'
    execFileSync('xdg-open', [link], { stdio: 'ignore' })
    expect(JSON.parse(readFileSync(received, 'utf8'))).toEqual(['--data-dir', folder, link])
  },
)
