import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { git } from '@main/core/git/git'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'

/** Takes from a project what one of its two highest rungs rests on, so that a developer can climb it again. */
export function registerCapabilityReset(endpoint: WindowEndpoint, isPackaged: boolean): void {
  endpoint.handle('dev.resetCapability', async (_window, level, repoPath) => {
    if (isPackaged) return
    if (level === 'GUARDRAILS') {
      await removeGuardrails(join(repoPath, '.ivra', 'guardrails'))
      await commitAll(repoPath, 'chore: reset guardrails for dev testing')
    } else if (level === 'TEAM') {
      await rm(join(repoPath, '.ivra'), { recursive: true, force: true })
      await commitAll(repoPath, 'chore: reset .ivra for dev testing')
    }
  })
}

async function removeGuardrails(folder: string): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const definitions = entries.filter((entry) => !entry.isDirectory() && /\.ya?ml$/.test(entry.name))
  await Promise.all(definitions.map(({ name }) => rm(join(folder, name))))
}

async function commitAll(repoPath: string, message: string): Promise<void> {
  await git(repoPath, ['add', '-A'])
  await git(repoPath, ['commit', '-m', message, '--allow-empty'])
  await git(repoPath, ['push'])
}
