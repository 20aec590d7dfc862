import { throwUncaught } from './notices'
import type { BrowserWindow } from './window'

interface QuitNeeds {
  /** Whether a listener of `before-quit` has held the quit back. */
  isHeld(): boolean
  windows(): BrowserWindow[]
  /** Runs once the quit can no longer be held back. */
  begun(): void
  /** Frees what the shell itself holds; the process ends afterwards. */
  finish(): Promise<void>
}

/** The steps of a quit by the user. A window that does not close holds it back. */
export function createQuit(needs: QuitNeeds) {
  const listeners: (() => void | Promise<void>)[] = []
  let state: 'none' | 'asking' | 'going' = 'none'

  const canGo = () => !needs.isHeld() && needs.windows().every((window) => window.requestClose())

  return {
    get underWay() {
      return state !== 'none'
    },
    onWillQuit(listener: () => void | Promise<void>) {
      listeners.push(listener)
    },
    async begin(): Promise<void> {
      if (state !== 'none') return
      state = 'asking'
      if (!canGo()) {
        state = 'none'
        return
      }
      state = 'going'
      needs.begun()
      for (const listener of listeners) {
        try {
          await listener()
        } catch (error) {
          throwUncaught(error)
        }
      }
      await needs.finish()
    },
  }
}
