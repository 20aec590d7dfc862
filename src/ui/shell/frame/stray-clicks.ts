/** Most double clicks are faster, and someone who closes one row after the other is slower. */
const DOUBLE_CLICK_MS = 300
/** The usual limit of the system. Nobody has read a new dialog sooner. */
const SLOW_DOUBLE_CLICK_MS = 500

/**
 * Ignores the second click of a double click in these places:
 * - on a button that has come under the pointer since the first click. After a double click on "Start" or "Allow once"
 *   that would be the button of the next issue or request, which has moved up.
 * - on or beside a dialog that the first click has opened. A click beside a dialog closes it.
 * - on a button that opens a menu, since it would close it again, and on the entries of a menu that is fading out.
 */
export function ignoreStrayClicks(): void {
  let last: { button?: Element | null; dialog?: Element | null; time: number } = { time: Number.NEGATIVE_INFINITY }
  const check = (event: MouseEvent) => {
    const target = event.target instanceof Element ? event.target : undefined
    const button = target?.closest('button')
    const dialog = target?.closest('dialog, .mantine-Modal-root')
    const isOnNewDialog = dialog && dialog !== last.dialog
    const isOnMenu = button?.matches('[aria-haspopup], [role=menuitem]')
    const isOnNewButton = button && button !== last.button
    const limit = isOnNewDialog || isOnMenu ? SLOW_DOUBLE_CLICK_MS : isOnNewButton ? DOUBLE_CLICK_MS : 0
    if (event.detail > 1 && event.timeStamp - last.time < limit) {
      event.preventDefault()
      event.stopPropagation()
    } else if (event.type === 'click') last = { button, dialog, time: event.timeStamp }
  }
  // It would take the focus from the dialog or menu.
  window.addEventListener('mousedown', check, { capture: true })
  window.addEventListener('click', check, { capture: true })
}
