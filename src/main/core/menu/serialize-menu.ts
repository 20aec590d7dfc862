/*
 * Turns menu items that hold functions into plain records, and keeps the functions apart in a map
 * under the ids that the records carry. The walk is depth first: `serialize` handles one item, and
 * `serializeSubmenu` picks the keys of its children, from which dotted ids such as
 * `file.open-project` are made. All levels add to one map per call, so a parent or an earlier item
 * claims its id first.
 */
import type { MenuTemplateItem } from '@shared/application-menu'
import type { TemplateItem } from './menu-template'

export interface SerializedMenu {
  template: MenuTemplateItem[]
  /** The functions behind the template's items, by `actionId`. */
  actionMap: Map<string, () => void>
}

const EDIT_MENU_ITEMS: MenuTemplateItem[] = [
  { label: 'Undo', role: 'undo', accelerator: 'CmdOrCtrl+Z' },
  { label: 'Redo', role: 'redo', accelerator: 'Shift+CmdOrCtrl+Z' },
  { type: 'separator' },
  { label: 'Cut', role: 'cut', accelerator: 'CmdOrCtrl+X' },
  { label: 'Copy', role: 'copy', accelerator: 'CmdOrCtrl+C' },
  { label: 'Paste', role: 'paste', accelerator: 'CmdOrCtrl+V' },
  { label: 'Select All', role: 'selectAll', accelerator: 'CmdOrCtrl+A' },
]

/** Makes plain records of the menu, which pages can draw and whose actions they can name. */
export function serializeMenuTemplate(items: TemplateItem[]): SerializedMenu {
  const actionMap = new Map<string, () => void>()

  function serialize(item: TemplateItem, parentPath: string, key: string): MenuTemplateItem {
    const { label, role, accelerator, enabled, checked, type, kind, click, submenu } = item
    if (kind) return { kind }
    if (type) return { type }
    if (role === 'editMenu') return { label: 'Edit', submenu: EDIT_MENU_ITEMS }
    const record = { label, role, accelerator, enabled }
    // The role says what the item does, so it gets no action id. A submenu on such an item is
    // dropped.
    if (role && !click) return onlyGiven(record)

    const path = parentPath ? `${parentPath}.${key}` : key
    return onlyGiven({
      ...record,
      checked,
      actionId: click && remember(path, click),
      submenu: submenu && serializeSubmenu(submenu, path),
    })
  }

  function serializeSubmenu(submenu: TemplateItem[], path: string): MenuTemplateItem[] {
    const labelled = submenu.filter(({ label, type }) => label && !type)
    // A list needs two labelled items; a lone project is keyed by its name. Separators do not
    // count.
    const isList = labelled.length > 1 && labelled.every(isPlain)
    return submenu.map((item, position) => {
      // Project names can repeat, so list items are keyed by position.
      const key = isList && isPlain(item) ? labelled.indexOf(item) : keyOf(item, position)
      return serialize(item, path, String(key))
    })
  }

  /** Projects may bear the same name as another one or as a command. */
  function remember(path: string, action: () => void): string {
    let id = path
    // The first keeps the bare path and the suffixes start at 2: `window.shop`, `window.shop-2`,
    // `window.shop-3`. Reordering such items therefore swaps their ids.
    for (let count = 2; actionMap.has(id); count++) id = `${path}-${count}`
    actionMap.set(id, action)
    return id
  }

  const template = items.flatMap((item, position) =>
    item.role === 'appMenu' ? [] : [serialize(item, '', keyOf(item, position))],
  )
  return { template, actionMap }
}

function onlyGiven(record: MenuTemplateItem): MenuTemplateItem {
  // `false` is kept, so a disabled item stays disabled.
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined))
}

/**
 * A label of nothing but '…' leaves an empty slug, so the position stands in.
 */
const keyOf = ({ label }: TemplateItem, position: number) => (label && menuActionSlug(label)) || String(position)

function menuActionSlug(label: string): string {
  return label.toLowerCase().replace(/\s+/g, '-').replaceAll('…', '')
}

/**
 * Even `enabled: true` makes an item not plain, since only undefined passes.
 */
function isPlain({ click, accelerator, role, submenu, enabled, checked }: TemplateItem): boolean {
  return Boolean(click) && [accelerator, role, submenu, enabled, checked].every((value) => value === undefined)
}
