import type { MenuTemplateItem } from '@shared/application-menu'
import { createStore } from '../create-store'

interface MenuTemplate {
  /** The application menu's top level; null until it is known. */
  template: MenuTemplateItem[] | null
  /** Whether title bars draw the menu themselves. */
  showMenuBar: boolean
}

const hasSystemMenuBar = WindowBridge.platform === 'darwin' && WindowBridge.menu.isNative

export const useMenuTemplate = createStore<MenuTemplate>((set) => {
  const setTemplate = (template: MenuTemplateItem[]) => set({ template })
  const setOverride = (override: boolean) => set({ showMenuBar: !hasSystemMenuBar || override })
  void WindowBridge.menu.getTemplate().then(setTemplate)
  void WindowBridge.menu.getDevMenuBarOverride().then(setOverride)
  WindowBridge.menu.onTemplateChanged(setTemplate)
  WindowBridge.menu.onDevMenuBarOverrideChanged(setOverride)
  return { template: null, showMenuBar: !hasSystemMenuBar }
})
