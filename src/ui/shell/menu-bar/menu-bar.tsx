import type { MenuTemplateItem } from '@shared/application-menu'
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import icon16 from '../icons/icon-16.png?inline'
import icon32 from '../icons/icon-32.png?inline'
import styles from './menu-bar.module.css'
import { type MenuActions, MenuEntries } from './menu-bar-item'
import { useAltKey, useWhileActive } from './menu-events'
import { type ActiveMenu, isUsable, itemAt, moveByKey, moveByText } from './menu-keys'
import { performMenuRole } from './menu-roles'

interface Props {
  /** The application menu's top level. */
  template: MenuTemplateItem[]
  /** The labels of the menus to show; without them all but those of `exclude` are shown. */
  include?: string[]
  exclude?: string[]
}

const TYPING_PAUSE_MS = 700

/**
 * The application menu, drawn by the page. The mouse never takes the focus from the field that the editing commands
 * shall act on; the keys take it along, for screen readers, and give it back.
 */
export function MenuBar({ template, include, exclude }: Props) {
  const items = template.filter(({ label = '' }) => (include ? include.includes(label) : !exclude?.includes(label)))
  const [active, setActive] = useState<ActiveMenu | null>(null)
  const bar = useRef<HTMLDivElement>(null)
  const focused = useRef<Element | null>(null)
  const typed = useRef({ text: '', at: 0 })

  function activate(next: ActiveMenu) {
    if (!active) focused.current = document.activeElement
    setActive(next)
  }

  function close() {
    setActive(null)
    const { activeElement } = document
    if (bar.current?.contains(activeElement) && focused.current instanceof HTMLElement) {
      focused.current.focus({ preventScroll: true })
    }
  }

  function choose({ role, actionId }: MenuTemplateItem) {
    close()
    if (role) performMenuRole(role)
    else if (actionId) WindowBridge.menu.execute(actionId)
  }

  function activateByKey(next: ActiveMenu) {
    flushSync(() => activate(next))
    bar.current?.querySelector<HTMLElement>('[data-marked]')?.focus({ preventScroll: true })
  }

  function pressKey(event: KeyboardEvent) {
    if (!active || event.ctrlKey || event.metaKey || event.altKey) return
    const { key } = event
    const marked = itemAt(items, active.marked)
    const isChoice = (key === 'Enter' || key === ' ') && marked && !marked.submenu?.length
    const next = key.length === 1 && key !== ' ' ? typeLetter(active, key) : moveByKey(items, active, key)

    if (key === 'Escape' || key === 'Tab') close()
    else if (isChoice) choose(marked)
    else if (next) activateByKey(next)
    if (key === 'Tab' || key === 'Shift') return
    event.preventDefault()
    event.stopPropagation()
  }

  function typeLetter(menu: ActiveMenu, letter: string) {
    const at = Date.now()
    const text = at - typed.current.at < TYPING_PAUSE_MS ? typed.current.text + letter : letter
    const next = moveByText(items, menu, text)
    const opensMenu = next && next.open.length > menu.open.length
    typed.current = { text: opensMenu ? '' : text, at }
    return next
  }

  useWhileActive(active !== null, bar, { pressKey, close })
  useAltKey({
    // Of two bars in a window, the one that shows only chosen menus leaves the key to the other.
    enabled: !include && WindowBridge.platform !== 'darwin',
    toggle: () => (active ? close() : activateByKey({ open: [], marked: [items.findIndex(isUsable)] })),
    openByLetter(letter) {
      const found = moveByText(items, { open: [], marked: [] }, letter)
      if (found) activateByKey(found)
      return Boolean(found)
    },
  })
  if (items.length === 0) return null

  const actions: MenuActions = {
    isMac: WindowBridge.platform === 'darwin',
    active,
    change: (change) => setActive((menu) => menu && change(menu)),
    choose,
  }
  return (
    <div
      ref={bar}
      role="menubar"
      aria-label="Application menu"
      className={styles.bar}
      data-by-letter={active?.open.length === 0 || undefined}
      onMouseDown={(event) => event.preventDefault()}
    >
      {items.map((item, index) => {
        if (item.kind === 'brand') return <Brand key="brand" />
        const isOpen = active?.open[0] === index
        const open = () => activate({ open: [index], marked: [index] })
        return (
          <div key={item.label}>
            <button
              type="button"
              role="menuitem"
              className={styles.top}
              aria-haspopup="menu"
              aria-expanded={isOpen}
              data-marked={(active?.marked.length === 1 && active.marked[0] === index) || undefined}
              tabIndex={-1}
              disabled={!isUsable(item)}
              onClick={isOpen ? close : open}
              onPointerEnter={() => active?.open.length && !isOpen && open()}
            >
              <span>{item.label}</span>
            </button>
            {isOpen && (
              <div role="menu" aria-label={item.label} className={styles.menu}>
                <MenuEntries items={item.submenu} path={[index]} actions={actions} />
              </div>
            )}
          </div>
        )
      })}
    </div>
  )
}

function Brand() {
  return <img src={icon16} srcSet={`${icon32} 2x`} width={16} height={16} alt="Ivra" draggable={false} />
}
