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
  document.querySelector<HTMLElement>('aside[data-preview]')?.focus()
}
