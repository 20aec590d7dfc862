import { tellFailure } from '@ui/shell'
import { tabCalls } from './tab-records'
import { findSubtab, findTab, patchTab, useTabs } from './tabs-store'

/** One place up or down. */
export type MoveStep = -1 | 1

/** Moves a tab among the tabs of its role. */
export async function moveTab(tabId: string, step: MoveStep): Promise<void> {
  const { projectId, tabs } = useTabs.getState()
  const role = findTab(tabId)?.role
  const siblings = tabs.filter((tab) => tab.role === role).sort((a, b) => a.sortOrder - b.sortOrder)
  await move(siblings, tabId, step, {
    show: (ids) => useTabs.setState((state) => ({ tabs: inOrder(state.tabs, ids) })),
    store: (tabIds) => tabCalls.reorderTabs({ repositoryWindowId: projectId, tabIds }),
  })
}

/** Moves a sub-tab among those of its tab. */
export async function moveSubtab(subtabId: string, step: MoveStep): Promise<void> {
  const { id = '', subtabs = [] } = findSubtab(subtabId)?.parentTab ?? {}
  await move(subtabs, subtabId, step, {
    show: (ids) => patchTab(id, { subtabs: inOrder(findTab(id)?.subtabs ?? [], ids) }),
    store: (subtabIds) => tabCalls.reorderSubtabs({ repositoryWindowTabId: id, subtabIds }),
  })
}

interface Order {
  show(ids: string[]): void
  store(ids: string[]): Promise<unknown>
}

async function move(siblings: { id: string }[], id: string, step: MoveStep, { show, store }: Order): Promise<void> {
  const before = siblings.map((sibling) => sibling.id)
  const place = before.indexOf(id) + step
  if (!before.includes(id) || !before[place]) return
  const moved = before.filter((other) => other !== id).toSpliced(place, 0, id)
  show(moved)
  await store(moved).catch((error) => {
    show(before)
    tellFailure('The order could not be saved')(error)
  })
}

/** Sorts the named items among the places they hold, and numbers them as the main process does. */
function inOrder<T extends { id: string; sortOrder: number }>(items: T[], ids: string[]): T[] {
  const sorted = ids.flatMap((id, sortOrder) => {
    const item = items.find((one) => one.id === id)
    return item ? { ...item, sortOrder } : []
  })
  return items.map((item) => (ids.includes(item.id) ? (sorted.shift() ?? item) : item))
}
