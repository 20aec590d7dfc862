import type { MenuTemplateItem } from '../../application-menu'
import { command, request, subscription, value } from '../member'

export const menuMembers = {
  /** Whether the shell can show the application's menu itself. */
  'menu.isNative': value<boolean>(),
  'menu.getTemplate': request<[], MenuTemplateItem[]>(),
  'menu.onTemplateChanged': subscription<[template: MenuTemplateItem[]]>(),
  'menu.execute': command<[actionId: string]>(),
  'menu.getDevMenuBarOverride': request<[], boolean>(),
  'menu.onDevMenuBarOverrideChanged': subscription<[override: boolean]>(),

  onToggleDemoSidebar: subscription(),
  onToggleDebugPanel: subscription<[visible: boolean]>(),
  onDismissTour: subscription(),
  onStartProductTour: subscription(),

  'dev.setDebugPanelVisible': command<[visible: boolean]>(),
  /** `level` is a capability level's name; does nothing in packaged builds. */
  'dev.resetCapability': request<[level: string, repoPath: string]>(),
}
