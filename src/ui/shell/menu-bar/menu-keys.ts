import type { MenuTemplateItem } from '@shared/application-menu'
import { isUnsupportedMenuRole } from './menu-roles'

/** Indexes that lead from the top level to an item: of the menu, of the item in it, and so on. */
export type MenuPath = number[]

export interface ActiveMenu {
  /** The innermost menu that is open; empty while only the bar itself has the keys. */
  open: MenuPath
  /** The item that Enter chooses, or the open menu while none of its items is marked. */
  marked: MenuPath
}

export function isUsable({ type, kind, enabled, role, submenu }: MenuTemplateItem): boolean {
  if (type === 'separator' || kind || enabled === false) return false
  return !role || Boolean(submenu) || !isUnsupportedMenuRole(role)
}

export function itemAt(items: MenuTemplateItem[], path: MenuPath): MenuTemplateItem | undefined {
  return path.reduce<MenuTemplateItem | undefined>((menu, index) => menu?.submenu?.[index], { submenu: items })
}

/** Opens a menu and marks its first item, or its last one. */
function enterMenu(items: MenuTemplateItem[], path: MenuPath, last = false): ActiveMenu {
  const first = findUsable(itemAt(items, path)?.submenu, last ? 0 : -1, last ? -1 : 1)
  return { open: path, marked: first === undefined ? path : [...path, first] }
}

/** The menu's state after a key press; nothing for a key that it does not use. The caller handles Enter on a command. */
export function moveByKey(items: MenuTemplateItem[], { open, marked }: ActiveMenu, key: string) {
  const parent = marked.slice(0, -1)
  const index = marked.at(-1) ?? 0
  const inBar = parent.length === 0
  const hasSubmenu = Boolean(itemAt(items, marked)?.submenu?.length)

  const markSibling = (from: number, direction: number): ActiveMenu => {
    const sibling = findUsable(itemAt(items, parent)?.submenu, from, direction) ?? index
    return { open: parent, marked: [...parent, sibling] }
  }
  const moveInBar = (direction: number): ActiveMenu => {
    const top = findUsable(items, marked[0] ?? 0, direction) ?? 0
    return open.length > 0 ? enterMenu(items, [top]) : { open, marked: [top] }
  }

  switch (key) {
    case 'ArrowDown':
      return inBar ? enterMenu(items, marked) : markSibling(index, 1)
    case 'ArrowUp':
      return inBar ? enterMenu(items, marked, true) : markSibling(index, -1)
    case 'Home':
      return inBar ? undefined : markSibling(-1, 1)
    case 'End':
      return inBar ? undefined : markSibling(0, -1)
    case 'ArrowRight':
      return !inBar && hasSubmenu ? enterMenu(items, marked) : moveInBar(1)
    case 'ArrowLeft':
      return open.length > 1 ? { open: open.slice(0, -1), marked: open } : moveInBar(-1)
    case 'Enter':
    case ' ':
      return hasSubmenu ? enterMenu(items, marked) : undefined
  }
}

/** Goes to the next item whose label begins with the typed letters; in the bar that menu opens. */
export function moveByText(items: MenuTemplateItem[], { open, marked }: ActiveMenu, typed: string) {
  const parent = marked.length > open.length ? marked.slice(0, -1) : open
  const menu = itemAt(items, parent)?.submenu ?? []
  const index = marked.length > parent.length ? (marked.at(-1) ?? 0) : -1

  // One letter again and again leads through all its items; a longer text may still mean the marked one.
  const isOneLetter = [...typed].every((letter) => letter === typed[0])
  const text = isOneLetter ? typed.slice(0, 1) : typed
  const start = isOneLetter ? index : Math.max(index - 1, -1)
  const found = findUsable(menu, start, 1, ({ label }) => Boolean(label?.toLowerCase().startsWith(text.toLowerCase())))
  if (found === undefined) return undefined
  return parent.length === 0 ? enterMenu(items, [found]) : { open: parent, marked: [...parent, found] }
}

/** The next usable item after `from`, round the ends and back to `from` itself. */
function findUsable(
  menu: MenuTemplateItem[] = [],
  from: number,
  direction: number,
  fits: (item: MenuTemplateItem) => boolean = () => true,
): number | undefined {
  const order = menu.map((_, step) => (from + direction * (step + 1) + 2 * menu.length) % menu.length)
  return order.find((index) => {
    const item = menu[index]
    return item && isUsable(item) && fits(item)
  })
}
