/*
 * Answers a development call by deleting set-up files from a project, then committing and pushing
 * the result. A packaged build registers the handler as well, but there it returns before it
 * touches anything. Levels other than the two handled ones change nothing.
 */
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { resolveProjectPath } from '@main/core/files/project-file'
import { git } from '@main/core/git/git'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { forgetKnownWorkflow } from '../records/known-workflow'

/** Removes a project's guardrails or its whole `.ivra` folder, so that a developer can repeat that set-up step. */
export function registerCapabilityReset(endpoint: WindowEndpoint, isPackaged: boolean): void {
  endpoint.handle('dev.resetCapability', async (_window, level, repoPath) => {
    if (isPackaged) return
    if (level === 'GUARDRAILS') {
      await removeGuardrails(resolveProjectPath(repoPath, '.ivra/guardrails', 'folder'))
      await commitAll(repoPath, 'chore: reset guardrails for dev testing')
    } else if (level === 'TEAM') {
      await rm(join(repoPath, '.ivra'), { recursive: true, force: true })
      forgetKnownWorkflow(repoPath)
      await commitAll(repoPath, 'chore: reset .ivra for dev testing')
    }
  })
}

async function removeGuardrails(folder: string): Promise<void> {
  // A folder that cannot be read counts as empty, so the reset still goes on to its commit.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  // The same endings as the default pattern of holdsGuardrails, so removing these files closes
  // that gate.
  const definitions = entries.filter((entry) => !entry.isDirectory() && /\.ya?ml$/.test(entry.name))
  await Promise.all(definitions.map(({ name }) => rm(join(folder, name))))
}

async function commitAll(repoPath: string, message: string): Promise<void> {
  await git(repoPath, ['add', '-A'])
  // `--allow-empty` lets a reset that removed nothing, such as a second one in a row, still make
  // its commit.
  await git(repoPath, ['commit', '-m', message, '--allow-empty'])
  await git(repoPath, ['push'])
}
