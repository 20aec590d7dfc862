import { errorMessageOf } from '@shared/error-message'
import { describeKeptWork, type ResetResult } from '@shared/kept-work'
import { useSettingsStore } from '@ui/project'
import { createStore } from '@ui/shell'
import { appendMessage, createIvraMessage } from '../conversation'
import { findTab, log } from '../tabs'
import { StartPostponed } from './start-postponed'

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

/** Resets a tab's worktree to the base branch. An agent must never start on what the previous issue left there. */
export async function prepareWorktreeForSession(tabId: string, cwd: string, signal: AbortSignal): Promise<void> {
  await WindowBridge.sdk.ensureWorktree(cwd, tabId).catch(() => {})
  signal.throwIfAborted()
  try {
    const resolution = await chooseResolution(tabId, cwd, signal)
    signal.throwIfAborted()
    if (resolution?.type === 'stash') tellKeptWork(tabId, await WindowBridge.git.stashAndReset(cwd, resolution.name))
    else if (resolution) tellKeptWork(tabId, await WindowBridge.git.resetWorktree(cwd))
  } catch (error) {
    signal.throwIfAborted()
    throw new StartPostponed(`The worktree ${cwd} could not be reset: ${errorMessageOf(error)}`, { cause: error })
  }
  signal.throwIfAborted()
}

async function chooseResolution(tabId: string, cwd: string, signal: AbortSignal): Promise<WorktreeResolution> {
  const autoDiscard = useSettingsStore.getState().global?.autoDiscardWorktreeChanges ?? true
  if (autoDiscard || !(await WindowBridge.git.checkWorktree(cwd)).isDirty) return { type: 'discard' }
  signal.throwIfAborted()
  return requestResolution(tabId, cwd, signal)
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
