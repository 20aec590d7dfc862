/**
 * Marks an Escape as handled when a dialog is open and nothing has the focus, which a click beside the dialog brings about.
 * Without motion, the dialog has gone before the window's other listeners could see that the key was meant for it.
 */
export function keepEscapeForDialogs(): void {
  const check = (event: KeyboardEvent) => {
    const isUnfocused = event.key === 'Escape' && event.target === document.body
    if (isUnfocused && document.querySelector('[aria-modal="true"]')) event.preventDefault()
  }
  window.addEventListener('keydown', check, { capture: true })
}
