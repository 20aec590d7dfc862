import type { MenuTemplateItem } from '@shared/application-menu'
import { useEffect } from 'react'
import { createStore } from '../create-store'

interface MenuTemplate {
  /** The application menu's top level; null until it is known. */
  template: MenuTemplateItem[] | null
  /** Whether title bars draw the menu themselves. */
  showMenuBar: boolean
}

const hasSystemMenuBar = WindowBridge.platform === 'darwin' && WindowBridge.menu.isNative

const useStore = createStore<MenuTemplate>(() => ({ template: null, showMenuBar: !hasSystemMenuBar }))
let isFollowing = false

/** The first component that uses the menu loads it, and it is kept up to date for the life of the page. */
export function useMenuTemplate(): MenuTemplate {
  useEffect(followMenu, [])
  return useStore()
}

function followMenu(): void {
  if (isFollowing) return
  isFollowing = true
  const setTemplate = (template: MenuTemplateItem[]) => useStore.setState({ template })
  const setOverride = (override: boolean) => useStore.setState({ showMenuBar: !hasSystemMenuBar || override })
  void WindowBridge.menu.getTemplate().then(setTemplate)
  void WindowBridge.menu.getDevMenuBarOverride().then(setOverride)
  WindowBridge.menu.onTemplateChanged(setTemplate)
  WindowBridge.menu.onDevMenuBarOverrideChanged(setOverride)
}
