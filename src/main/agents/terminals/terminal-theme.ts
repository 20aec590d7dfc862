import { readFile } from 'node:fs/promises'
import type { Settings } from '@anthropic-ai/claude-agent-sdk/core'
import { claudeSettingsFiles } from '@main/core/environment/claude-paths'

/**
 * The setting with which Claude Code asks the terminal for its background, and follows Ivra's colour scheme. Nothing when
 * the user has chosen a theme for another reason, such as one for colour-blind people.
 */
export async function chooseTerminalTheme(): Promise<{ theme?: 'auto' }> {
  const chosen = (await readUserSettings()).map(({ theme }) => theme)
  return chosen.every((theme) => theme === undefined || theme === 'dark' || theme === 'light') ? { theme: 'auto' } : {}
}

/** The settings that the user has chosen for all projects. */
export async function readUserSettings(): Promise<Settings[]> {
  const texts = await Promise.all(claudeSettingsFiles().map((path) => readFile(path, 'utf8').catch(() => '')))
  return texts.map((text) => {
    try {
      return JSON.parse(text) ?? {}
    } catch {
      return {}
    }
  })
}
