import { Menu } from '@mantine/core'
import { useWindowEvent } from '@mantine/hooks'
import { useTabs } from '@ui/session/tabs'
import { useState } from 'react'
import styles from './ide.module.css'
import { IDE_MENU_MIN_WIDTH, IdeMenuItems, useOfferedIdes } from './ide-menu-items'

/** Ctrl+O or Cmd+O: a menu that opens the active tab's worktree, else the project, in an editor. */
export function IdePicker() {
  const ides = useOfferedIdes()
  const path = useTabs(
    ({ tabs, activeTabId, directoryPath }) => tabs.find(({ id }) => id === activeTabId)?.worktreePath || directoryPath,
  )
  const [isOpen, setOpen] = useState(false)
  useWindowEvent('keydown', (event) => {
    const isShortcut = (event.ctrlKey || event.metaKey) && !event.shiftKey && event.key.toLowerCase() === 'o'
    if (!isShortcut || !path) return
    event.preventDefault()
    if (!event.repeat) setOpen(!isOpen && ides.length > 0)
  })

  const isShown = isOpen && ides.length > 0
  return (
    <>
      {isShown && <div className={styles.backdrop} />}
      <Menu
        opened={isShown}
        onClose={() => setOpen(false)}
        returnFocus
        withInitialFocusPlaceholder={false}
        transitionProps={{ duration: 0 }}
      >
        <Menu.Target>
          <div className={styles.anchor} />
        </Menu.Target>
        <Menu.Dropdown miw={IDE_MENU_MIN_WIDTH}>
          <Menu.Label>Open in</Menu.Label>
          <IdeMenuItems ides={ides} path={path} />
        </Menu.Dropdown>
      </Menu>
    </>
  )
}
