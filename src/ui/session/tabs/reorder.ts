import { tabCalls } from './tab-records'
import { findTab, patchTab, useTabs } from './tabs-store'

interface Identified {
  id: string
}

/** Moves a tab to the place of the tab it was dropped on. Tabs only move within their role. */
export async function handleDragEnd({ active, over }: { active: Identified; over?: Identified | null }): Promise<void> {
  const ids = idsOfRole(active.id)
  await moveTab(active.id, ids, ids.indexOf(over?.id ?? ''))
}

export async function handleMoveUp({ id }: Identified): Promise<void> {
  const ids = idsOfRole(id)
  await moveTab(id, ids, ids.indexOf(id) - 1)
}

export async function handleMoveDown({ id }: Identified): Promise<void> {
  const ids = idsOfRole(id)
  await moveTab(id, ids, ids.indexOf(id) + 1)
}

export async function handleReorderSubtabs(parentTabId: string, subtabs: Identified[]): Promise<void> {
  const apply = (ids: string[]) => patchTab(parentTabId, { subtabs: inOrder(findTab(parentTabId)?.subtabs ?? [], ids) })
  const before = findTab(parentTabId)?.subtabs.map(({ id }) => id) ?? []
  const subtabIds = subtabs.map(({ id }) => id)
  apply(subtabIds)
  await tabCalls.reorderSubtabs({ repositoryWindowTabId: parentTabId, subtabIds }).catch(() => apply(before))
}

function idsOfRole(tabId: string): string[] {
  const role = findTab(tabId)?.role
  return useTabs.getState().tabs.flatMap((tab) => (tab.role === role ? tab.id : []))
}

async function moveTab(tabId: string, before: string[], place: number): Promise<void> {
  if (place < 0 || place >= before.length || before[place] === tabId) return
  const apply = (ids: string[]) => useTabs.setState(({ tabs }) => ({ tabs: inOrder(tabs, ids) }))
  const tabIds = before.filter((id) => id !== tabId).toSpliced(place, 0, tabId)
  apply(tabIds)
  await tabCalls.reorderTabs({ repositoryWindowId: useTabs.getState().projectId, tabIds }).catch(() => apply(before))
}

/** Sorts the named items among the places they hold; all others stay where they are. */
function inOrder<T extends Identified>(items: T[], ids: string[]): T[] {
  const sorted = ids.flatMap((id) => items.find((item) => item.id === id) ?? [])
  return items.map((item) => (ids.includes(item.id) ? (sorted.shift() ?? item) : item))
}
