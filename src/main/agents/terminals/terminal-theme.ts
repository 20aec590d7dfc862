import { readFile } from 'node:fs/promises'
import { claudeSettingsFiles } from '@main/core/environment/claude-paths'

/**
 * The setting with which Claude Code asks the terminal for its background, and follows Ivra's colour scheme. Nothing when
 * the user has chosen a theme for another reason, such as one for colour-blind people.
 */
export async function chooseTerminalTheme(): Promise<{ theme?: 'auto' }> {
  const chosen = await Promise.all(claudeSettingsFiles().map(readTheme))
  return chosen.every((theme) => theme === undefined || theme === 'dark' || theme === 'light') ? { theme: 'auto' } : {}
}

async function readTheme(path: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(path, 'utf8')).theme
  } catch {
    return undefined
  }
}
