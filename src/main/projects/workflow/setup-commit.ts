import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { git } from '@main/core/git/git'

/** Ivra's own, and those that it has added to. All else in `.claude` is the user's, who may keep tokens there. */
const SETUP_FILES = ['.ivra', '.claude/hooks/ivra', '.claude/settings.json', '.mcp.json']
const SHARED_FILES = ['.claude/settings.json', '.mcp.json']
const UNCHANGED = 'The setup files have no changes to commit'

/** Commits the files that Ivra and the agents need, and nothing else that is staged. Whether it was pushed too. */
export async function commitSetupChanges(directory: string): Promise<{ hasOrigin: boolean; pushed: boolean }> {
  const existing = SETUP_FILES.filter((file) => existsSync(join(directory, file)))
  if (existing.length === 0) throw new Error('No setup files found to commit')

  // In the middle of a rebase, for example. The files would vanish from the disk with the next checkout of a branch.
  const head = await git(directory, ['symbolic-ref', '--quiet', 'HEAD'], { allow: [0, 1] })
  if (head.code === 1) throw new Error('No branch is checked out that the setup files could be committed to')

  // git adds nothing at all when it is given an ignored path.
  const ignored = await git(directory, ['check-ignore', '--', ...existing], { allow: [0, 1] })
  const kept = existing.filter((file) => !ignored.stdout.split('\n').includes(file))
  if (kept.length === 0) throw new Error('The repository ignores all setup files')
  const unfinished = await Promise.all(kept.map((file) => holdsOtherChanges(directory, file)))
  const files = kept.filter((_, index) => !unfinished[index])
  // Without names git would take them all.
  if (files.length === 0) throw new Error(UNCHANGED)

  await commitFiles(directory, files).catch(async (error) => {
    // Left staged, they would go into the user's next commit.
    await git(directory, ['reset', '--quiet', '--', ...files])
    throw error
  })

  const hasOrigin = await succeeds(directory, ['remote', 'get-url', 'origin'])
  const pushed =
    hasOrigin && !(await holdsUnpushedWork(directory)) && (await succeeds(directory, ['push', 'origin', 'HEAD']))
  return { hasOrigin, pushed }
}

async function commitFiles(directory: string, files: string[]): Promise<void> {
  // Some users' git refuses files whose line ends it would change.
  const run = (...args: string[]) => git(directory, ['-c', 'core.safecrlf=false', ...args])
  await run('add', '--', ...files)
  const list = ['diff', '--cached', '--name-only', '--relative', '-z', '--', ...files]
  const staged = (await run(...list)).stdout.split('\0')
  const changed = files.filter((file) => staged.some((path) => `${path}/`.startsWith(`${file}/`)))
  if (changed.length === 0) throw new Error(UNCHANGED)
  await run('commit', '-m', 'chore: configure ivra agent directory', '--', ...changed)
}

/** Whether the user has changed more in a file than Ivra has. Often that is a token, and not meant for others. */
async function holdsOtherChanges(directory: string, file: string): Promise<boolean> {
  if (!SHARED_FILES.includes(file)) return false
  const committed = await git(directory, ['show', `HEAD:./${file}`], { allow: [0, 128] })
  try {
    return !isDeepStrictEqual(othersIn(committed.stdout), othersIn(readFileSync(join(directory, file), 'utf8')))
  } catch {
    return true // Ivra leaves a file with a mistake as it is, so every change in it is the user's.
  }
}

/** The settings in which Ivra has no part. */
function othersIn(text: string) {
  const { enabledMcpjsonServers, permissions, hooks, mcpServers, ...others } = JSON.parse(text || '{}')
  const { havrindel, ...servers } = mcpServers ?? {}
  return { ...others, servers }
}

/** Whether a push would also publish commits that the user has kept back. To a new origin everything goes. */
async function holdsUnpushedWork(directory: string): Promise<boolean> {
  const { stdout: known } = await git(directory, ['for-each-ref', '--count=1', 'refs/remotes/origin'])
  const { stdout: unpushed } = await git(directory, ['rev-list', '-n', '1', 'HEAD^@', '--not', '--remotes=origin'])
  return known !== '' && unpushed !== ''
}

function succeeds(directory: string, args: string[]): Promise<boolean> {
  return git(directory, args).then(
    () => true,
    () => false,
  )
}
