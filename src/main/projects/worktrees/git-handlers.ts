import { assertHttpsUrl } from '@main/core/validation/call-arguments'
import type { ShellWindow } from '@main/desktop/shell'
import { holdsWork } from '../git/unsaved-work'
import { type CloneResult, cloneRepository } from './clone-repository'
import { fetchRemote } from './fetch-remote'
import { placeInSandbox, placeOnHost, readDiffStats, readFileDiff } from './file-diff'
import { GitHandle, type GitHandleNeeds } from './git-handle'
import { assertAgentWorktree, resetWorktree, stashAndReset } from './reset-worktree'
import { worktreeRoot } from './worktree-root'

interface GitHandlersNeeds extends GitHandleNeeds {
  /** The project that each window shows. */
  webContentsToWindowId: ReadonlyMap<number, string>
}

/** Answers what windows ask of repositories and worktrees. */
export function registerGitHandlers({ webContentsToWindowId, ...needs }: GitHandlersNeeds): GitHandle {
  const { endpoint, connection, loginFor, runInSandbox } = needs
  const gitHandle = new GitHandle(needs)

  endpoint.handle('git.getAllWorktreeStatus', () => gitHandle.getAllStates())
  endpoint.handle('git.requestRefresh', (_window, worktree) => gitHandle.refreshKnownWorktree(worktree))
  endpoint.on('git.pushWorktreePaths', (_window, projectId, paths) => gitHandle.updateWorktrees(projectId, paths))

  const assertAllowed = (worktree: string) => assertAgentWorktree(worktree, worktreeRoot(connection))
  endpoint.handle('git.checkWorktree', async (_window, worktree) => {
    assertAllowed(worktree)
    await fetchRemote(worktree, 'origin', { loginFor })
    return { isDirty: await holdsWork(worktree) }
  })
  endpoint.handle('git.resetWorktree', (_window, worktree) => {
    assertAllowed(worktree)
    return resetWorktree(worktree)
  })
  endpoint.handle('git.stashAndReset', (_window, worktree, message) => {
    assertAllowed(worktree)
    return stashAndReset(worktree, message)
  })

  const placeOf = (window: ShellWindow, worktree: string) => {
    const sandbox = gitHandle.lookupSandboxConfig(worktree, webContentsToWindowId.get(window.id))
    if (!sandbox || !runInSandbox) return placeOnHost(worktree)
    const directory = sandbox.worktreeMap.get(worktree) ?? sandbox.clonePath
    return placeInSandbox(runInSandbox, sandbox.sandboxName, directory)
  }
  endpoint.handle('git.getFileDiff', (window, worktree, path, untracked) =>
    readFileDiff(placeOf(window, worktree), path, untracked),
  )
  endpoint.handle('git.getDiffStats', (window, worktree) => readDiffStats(placeOf(window, worktree)))

  /** By the window that shows how far it is. */
  const runningClones = new Map<number, AbortController>()
  endpoint.handle('git.clone', async (window, url, destination): Promise<CloneResult> => {
    try {
      assertHttpsUrl(url)
    } catch (error) {
      return { success: false, error: error instanceof Error ? error.message : 'Invalid URL' }
    }
    const clone = new AbortController()
    runningClones.set(window.id, clone)
    const result = await cloneRepository(url, destination, {
      loginFor,
      signal: clone.signal,
      onLine: (line) => endpoint.push(window, 'git.onCloneProgress', { line, done: false }),
    })
    if (runningClones.get(window.id) === clone) runningClones.delete(window.id)
    endpoint.push(window, 'git.onCloneProgress', { line: '', done: true, ...result })
    return result
  })
  endpoint.on('git.cancelClone', (window) => runningClones.get(window.id)?.abort())

  return gitHandle
}
