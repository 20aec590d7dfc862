import { errorMessageOf } from '@shared/error-message'
import { describeKeptWork, type ResetResult } from '@shared/kept-work'
import { useSettingsStore } from '@ui/project'
import { createStore } from '@ui/shell'
import { appendMessage, createIvraMessage } from '../conversation'
import { findTab, log } from '../tabs'

/** Null leaves the changes where they are. */
type WorktreeResolution = { type: 'stash'; name: string } | { type: 'discard' } | null

export interface DirtyWorktreeQuestion {
  tabId: string
  tabName: string
  cwd: string
  resolve(resolution: WorktreeResolution): void
}

/** Oldest first; the dialog shows the first. */
export const useDirtyWorktreeQueue = createStore<{ dirtyWorktreeQueue: DirtyWorktreeQuestion[] }>(() => ({
  dirtyWorktreeQueue: [],
}))

export function resolveDirtyWorktree(resolution: WorktreeResolution): void {
  useDirtyWorktreeQueue.getState().dirtyWorktreeQueue[0]?.resolve(resolution)
}

/** Resets a tab's worktree to the base branch. Only a cancelled launch makes it fail; else the session starts anyway. */
export async function prepareWorktreeForSession(tabId: string, cwd: string, signal: AbortSignal): Promise<void> {
  await WindowBridge.sdk.ensureWorktree(cwd, tabId).catch(() => {})
  try {
    const { isDirty } = await WindowBridge.git.checkWorktree(cwd)
    signal.throwIfAborted()
    const autoDiscard = useSettingsStore.getState().global?.autoDiscardWorktreeChanges ?? true
    const resolution: WorktreeResolution =
      isDirty && !autoDiscard ? await requestResolution(tabId, cwd, signal) : { type: 'discard' }
    if (resolution?.type === 'stash') tellKeptWork(tabId, await WindowBridge.git.stashAndReset(cwd, resolution.name))
    else if (resolution) tellKeptWork(tabId, await WindowBridge.git.resetWorktree(cwd))
  } catch (error) {
    if (!signal.aborted) log('warn', 'session/launch', `Could not reset ${cwd}: ${errorMessageOf(error)}`)
  }
  signal.throwIfAborted()
}

/** The log keeps the restore command after the next launch has replaced the chat, and for tabs that show a terminal. */
export function tellKeptWork(tabId: string, { kept }: ResetResult): void {
  if (kept.length === 0) return
  const text = describeKeptWork(kept)
  log('warn', 'session/kept-work', text, { tabId })
  // Only a response is drawn as Markdown, which gives the command its Copy button.
  if (findTab(tabId)) appendMessage(tabId, createIvraMessage(text, 'response'))
}

function requestResolution(tabId: string, cwd: string, signal: AbortSignal): Promise<WorktreeResolution> {
  return new Promise((settle) => {
    const resolve = (resolution: WorktreeResolution) => {
      useDirtyWorktreeQueue.setState(({ dirtyWorktreeQueue }) => ({
        dirtyWorktreeQueue: dirtyWorktreeQueue.filter((other) => other !== question),
      }))
      settle(resolution)
    }
    const question = { tabId, tabName: findTab(tabId)?.name ?? '', cwd, resolve }
    signal.addEventListener('abort', () => resolve(null))
    useDirtyWorktreeQueue.setState(({ dirtyWorktreeQueue }) => ({
      dirtyWorktreeQueue: [...dirtyWorktreeQueue, question],
    }))
  })
}
