import { useEffect } from 'react'

/** For a dialog that is mounted while it is open. Mantine returns the focus only from dialogs that stay mounted. */
export function useReturnedFocus(): void {
  useEffect(() => {
    const opener = document.activeElement
    return () => {
      if (document.activeElement !== document.body) return
      if (opener instanceof HTMLElement) opener.focus()
      keepFocus()
    }
  }, [])
}

/** Moves a lost focus to the preview panel: the button that opened a dialog may be gone or disabled afterwards. */
export function keepFocus(): void {
  if (document.activeElement !== document.body) return
  const panel = document.querySelector<HTMLElement>('aside[data-preview]')
  if (!panel) return
  panel.tabIndex = -1
  panel.focus()
  // Otherwise a click on its text would focus the panel, and the keys would not scroll what was clicked.
  panel.addEventListener('pointerdown', () => panel.removeAttribute('tabindex'), { capture: true, once: true })
}
