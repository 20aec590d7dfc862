import { createStore } from '@ui/shell'

/** The tabs whose agents have written files. */
interface FileWritersState {
  writers: ReadonlySet<string>
  recordWrite(tabId: string): void
  /** Forgets all other tabs. */
  pruneTo(tabIds: ReadonlySet<string>): void
}

export const useFileWritersStore = createStore<FileWritersState>((set, get) => ({
  writers: new Set(),

  recordWrite(tabId) {
    if (!get().writers.has(tabId)) set({ writers: new Set(get().writers).add(tabId) })
  },

  pruneTo(tabIds) {
    const kept = [...get().writers].filter((tabId) => tabIds.has(tabId))
    if (kept.length < get().writers.size) set({ writers: new Set(kept) })
  },
}))
