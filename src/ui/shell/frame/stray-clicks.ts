/** Most double clicks are faster, and someone who closes one row after the other is slower. */
const DOUBLE_CLICK_MS = 300

/**
 * Ignores the second click of a double click when another button has come under the pointer since the first. After a
 * double click on "Start" or "Allow once" that would be the button of the next issue or request, which has moved up.
 */
export function ignoreStrayClicks(): void {
  let last: { button: Element | null; time: number } = { button: null, time: 0 }
  const check = (event: MouseEvent) => {
    const button = event.target instanceof Element ? event.target.closest('button') : null
    const isRepeated = event.detail > 1 && event.timeStamp - last.time < DOUBLE_CLICK_MS
    if (isRepeated && button && button !== last.button) {
      event.preventDefault()
      event.stopPropagation()
    } else last = { button, time: event.timeStamp }
  }
  window.addEventListener('click', check, { capture: true })
}
