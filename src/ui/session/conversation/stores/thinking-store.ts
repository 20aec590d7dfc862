import { createStore, withEntry, withoutEntry } from '@ui/shell'
import { createFrameBatch } from '../frame-batch'

interface Thinking {
  content: string
  isStreaming: boolean
}

/** The latest thinking block of each tab. */
interface ThinkingState {
  tabs: ReadonlyMap<string, Thinking>
  startThinking(tabId: string): void
  /** Appended on the next frame. Ignored unless thinking was started. */
  pushThinking(tabId: string, text: string): void
  completeThinking(tabId: string): void
  clearThinking(tabId: string): void
}

export const useThinkingStore = createStore<ThinkingState>((set, get) => {
  const setEntry = (tabId: string, entry: Thinking) => set({ tabs: withEntry(get().tabs, tabId, entry) })
  const chunks = createFrameBatch<string>((tabId, text) => {
    const entry = get().tabs.get(tabId)
    if (entry) setEntry(tabId, { ...entry, content: entry.content + text })
  })

  return {
    tabs: new Map(),

    startThinking(tabId) {
      chunks.drop(tabId)
      setEntry(tabId, { content: '', isStreaming: true })
    },

    pushThinking(tabId, text) {
      if (get().tabs.has(tabId)) chunks.update(tabId, (pending = '') => pending + text)
    },

    completeThinking(tabId) {
      chunks.flush(tabId)
      const entry = get().tabs.get(tabId)
      if (entry?.isStreaming) setEntry(tabId, { ...entry, isStreaming: false })
    },

    clearThinking(tabId) {
      chunks.drop(tabId)
      set({ tabs: withoutEntry(get().tabs, tabId) })
    },
  }
})
