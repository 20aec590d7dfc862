import { createShortcutMatcher, isReloadKey, isShellKey, toKeyInput } from '@shared/shortcuts'
import type { WindowBridge } from '@shared/window-bridge/members'

type KeyBridge = Pick<WindowBridge, 'platform' | 'shortcuts'>

/**
 * Takes the application's shortcuts before the page sees them, except those that the shell in a focused terminal needs. That has to be decided here and at once: the browser
 * has its own use for the same keys, such as closing the window.
 */
export function takeShortcuts({ platform, shortcuts }: KeyBridge, page: Window): void {
  let match: ReturnType<typeof createShortcutMatcher> = () => undefined
  shortcuts.onRules((rules) => {
    match = createShortcutMatcher(rules, platform)
  })

  const take = (event: KeyboardEvent) => {
    const input = toKeyInput(event)
    const action = match(input)
    const isInShell = event.target instanceof Element && event.target.closest('[data-shell]')
    if (action && isInShell && isShellKey(input, platform)) {
      event.preventDefault()
    } else if (action) {
      event.preventDefault()
      event.stopImmediatePropagation()
      // Closes the window, except in a project. Fields save their text when they lose the focus.
      if (action.kind === 'closeTab' && !location.hash.startsWith('#/repository/')) leaveField()
      shortcuts.run(action)
    } else if (isReloadKey(input, platform)) {
      // The page still gets it: programs in a terminal use these keys.
      event.preventDefault()
    }
  }
  page.addEventListener('keydown', take, { capture: true })
}

function leaveField(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}
