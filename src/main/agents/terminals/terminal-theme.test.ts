import { expect, it, onTestFinished, vi } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { chooseTerminalTheme } from './terminal-theme'

it.each<{ files: Record<string, string>; setting: object }>([
  { files: {}, setting: { theme: 'auto' } },
  { files: { '.claude.json': '{"theme":"dark"}', 'settings.json': '{}' }, setting: { theme: 'auto' } },
  { files: { '.claude.json': '{"theme":"dark-daltonized"}' }, setting: {} },
  { files: { 'settings.json': '{"theme":"light-ansi"}' }, setting: {} },
])('follows the colour scheme with $setting when the user has $files', async ({ files, setting }) => {
  const folder = temporaryFolder()
  writeFiles(folder, files)
  vi.stubEnv('CLAUDE_CONFIG_DIR', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await chooseTerminalTheme()).toEqual(setting)
})
