import { createStore, withEntry, withoutEntry } from '@ui/shell'

/** The tabs that were sent a turn and have shown no visible output yet. */
interface WarmingUpState {
  tabs: ReadonlyMap<string, true>
  startWarmingUp(tabId: string): void
  clearWarmingUp(tabId: string): void
}

export const useWarmingUpStore = createStore<WarmingUpState>((set, get) => ({
  tabs: new Map(),

  startWarmingUp(tabId) {
    set({ tabs: withEntry(get().tabs, tabId, true) })
  },

  clearWarmingUp(tabId) {
    if (get().tabs.has(tabId)) set({ tabs: withoutEntry(get().tabs, tabId) })
  },
}))

export function useIsWarmingUp(tabId: string): boolean {
  return useWarmingUpStore(({ tabs }) => tabs.has(tabId))
}
