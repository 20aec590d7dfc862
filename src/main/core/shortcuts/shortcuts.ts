import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { MenuItem, ShellWindow } from '@main/desktop/shell'
import type { ShortcutAction, ShortcutBindings, ShortcutRules } from '@shared/shortcuts'

export interface Shortcuts {
  updateBindings(bindings: ShortcutBindings): void
  setInitialized(initialized: boolean): void
  /** The accelerators of this menu's items run them from now on. */
  setMenu(menu: MenuItem[]): void
}

/** Keeps every page informed about the keys in force, and does what the page reports that the user has pressed. */
export function createShortcuts(endpoint: WindowEndpoint): Shortcuts {
  let rules: ShortcutRules = {
    initialized: false,
    bindings: { nextTab: [], prevTab: [], closeTab: [] },
    menu: [],
  }
  let menuActions = new Map<string, () => void>()

  function change(changes: Partial<ShortcutRules>): void {
    rules = { ...rules, ...changes }
    endpoint.broadcast('shortcuts.onRules', rules)
  }

  function run(window: ShellWindow, action: ShortcutAction): void {
    const showsProject = window.url.includes('/repository/')
    if (action.kind === 'menu') menuActions.get(action.accelerator)?.()
    else if (action.kind === 'nextTab') endpoint.push(window, 'onTabSwitch', 'next')
    else if (action.kind === 'prevTab') endpoint.push(window, 'onTabSwitch', 'prev')
    else if (showsProject && action.kind === 'focusTab') endpoint.push(window, 'onTabFocusIndex', action.index)
    else if (showsProject && action.kind === 'newAgent') endpoint.push(window, 'onNewAgent')
    else if (showsProject && action.kind === 'closeTab') endpoint.push(window, 'onTabClose')
    else if (action.kind === 'closeTab') window.close()
  }

  endpoint.onSubscribed('shortcuts.onRules', (window) => endpoint.push(window, 'shortcuts.onRules', rules))
  endpoint.on('shortcuts.run', run)

  return {
    updateBindings: (bindings) => change({ bindings }),
    setInitialized(initialized) {
      if (initialized !== rules.initialized) change({ initialized })
    },
    setMenu(menu) {
      menuActions = acceleratorsOf(menu)
      change({ menu: [...menuActions.keys()] })
    },
  }
}

function acceleratorsOf(menu: MenuItem[]): Map<string, () => void> {
  const actions = new Map<string, () => void>()
  for (const { accelerator, registerAccelerator = true, enabled = true, click, submenu = [] } of menu) {
    if (accelerator && registerAccelerator && enabled && click) actions.set(accelerator, click)
    for (const [below, action] of acceleratorsOf(submenu)) actions.set(below, action)
  }
  return actions
}
