import type { MenuTemplateItem } from '@shared/application-menu'
import { Check, ChevronRight } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { formatAccelerator } from './format-accelerator'
import styles from './menu-bar.module.css'
import { type ActiveMenu, isUsable, type MenuPath } from './menu-keys'

export interface MenuActions {
  isMac: boolean
  active: ActiveMenu | null
  /** Does nothing once the menu has been closed. */
  change(change: (menu: ActiveMenu) => ActiveMenu): void
  choose(item: MenuTemplateItem): void
}

interface Props {
  item: MenuTemplateItem
  path: MenuPath
  actions: MenuActions
}

const SUBMENU_CLOSES_AFTER_MS = 150

export function MenuEntries({ items = [], path, ...rest }: Omit<Props, 'item'> & { items?: MenuTemplateItem[] }) {
  return items.map((item, index) => {
    const itemPath = [...path, index]
    return <MenuBarItem key={itemPath.join('.')} item={item} path={itemPath} {...rest} />
  })
}

function MenuBarItem({ item, path, actions }: Props) {
  if (item.type === 'separator') return <hr />
  if (item.submenu?.length) return <MenuBarSubmenu item={item} path={path} actions={actions} />

  const mark = (marked: MenuPath) => actions.change((menu) => ({ ...menu, marked }))
  return (
    <button
      type="button"
      {...(item.checked === undefined
        ? { role: 'menuitem' }
        : { role: 'menuitemcheckbox', 'aria-checked': item.checked })}
      data-marked={isSame(actions.active?.marked, path) || undefined}
      tabIndex={-1}
      disabled={!isUsable(item)}
      onClick={() => actions.choose(item)}
      onPointerEnter={() => mark(path)}
      onPointerLeave={() => mark(path.slice(0, -1))}
    >
      <span className={styles.check}>{item.checked && <Check size={14} />}</span>
      <span className={styles.label}>{item.label ?? item.role}</span>
      {item.accelerator && <kbd>{formatAccelerator(item.accelerator, actions.isMac)}</kbd>}
    </button>
  )
}

function MenuBarSubmenu({ item, path, actions }: Props) {
  const closing = useRef<number>(undefined)
  useEffect(() => () => clearTimeout(closing.current), [])
  const isOpen = leadsThrough(actions.active?.open, path)

  function open() {
    clearTimeout(closing.current)
    if (!isOpen) actions.change(() => ({ open: path, marked: path }))
  }

  /** Leaves time to reach the submenu across a corner of the next row. */
  function closeSoon() {
    closing.current = window.setTimeout(() => {
      const parent = path.slice(0, -1)
      actions.change((menu) => {
        if (!leadsThrough(menu.open, path)) return menu
        return { open: parent, marked: leadsThrough(menu.marked, path) ? parent : menu.marked }
      })
    }, SUBMENU_CLOSES_AFTER_MS)
  }

  return (
    <div className={styles.submenu} onPointerEnter={isUsable(item) ? open : undefined} onPointerLeave={closeSoon}>
      <button
        type="button"
        role="menuitem"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        data-marked={isSame(actions.active?.marked, path) || undefined}
        tabIndex={-1}
        disabled={!isUsable(item)}
      >
        <span className={styles.check} />
        <span className={styles.label}>{item.label}</span>
        <ChevronRight size={14} />
      </button>
      {isOpen && (
        <div role="menu" aria-label={item.label} className={styles.menu}>
          <MenuEntries items={item.submenu} path={path} actions={actions} />
        </div>
      )}
    </div>
  )
}

const isSame = (one: MenuPath | undefined, other: MenuPath) => one?.join() === other.join()
const leadsThrough = (path: MenuPath | undefined, to: MenuPath) => isSame(path?.slice(0, to.length), to)
