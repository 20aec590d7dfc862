import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { git } from '@main/integrations'

const SETUP_FILES = ['.ivra', '.claude', '.mcp.json']
/** The user's alone; it may hold tokens. */
const LOCAL_SETTINGS = '.claude/settings.local.json'

/** Commits the files that Ivra and the agents need, and nothing else that is staged. Whether it was pushed too. */
export async function commitSetupChanges(directory: string): Promise<{ hasOrigin: boolean; pushed: boolean }> {
  const existing = SETUP_FILES.filter((file) => existsSync(join(directory, file)))
  if (existing.length === 0) throw new Error('No setup files found to commit')

  // git adds nothing at all when it is given an ignored path, even one to leave out.
  const ignored = await git(directory, ['check-ignore', '--', ...existing, LOCAL_SETTINGS], { allow: [0, 1] })
  const isKept = (file: string) => !ignored.stdout.split('\n').includes(file)
  const files = existing.filter(isKept)
  if (files.length === 0) throw new Error('The repository ignores all setup files')
  const others = isKept(LOCAL_SETTINGS) ? [`:(exclude)${LOCAL_SETTINGS}`] : []

  await git(directory, ['add', '--', ...files, ...others])
  const list = ['diff', '--cached', '--name-only', '--relative', '-z', '--', ...files, ...others]
  const staged = (await git(directory, list)).stdout.split('\0')
  const changed = files.filter((file) => staged.some((path) => `${path}/`.startsWith(`${file}/`)))
  if (changed.length === 0) throw new Error('The setup files have no changes to commit')
  await git(directory, ['commit', '-m', 'chore: configure ivra agent directory', '--', ...changed, ...others])

  const succeeds = (args: string[]) =>
    git(directory, args).then(
      () => true,
      () => false,
    )
  const hasOrigin = await succeeds(['remote', 'get-url', 'origin'])
  return { hasOrigin, pushed: hasOrigin && (await succeeds(['push', 'origin', 'HEAD'])) }
}
