/**
 * Ignores the second click of a double click when another button has come under the pointer since the first. After a
 * double click on "Start" or "Allow once" that would be the button of the next issue or request, which has moved up.
 */
export function ignoreStrayClicks(): void {
  let firstClicked: Element | null = null
  const check = (event: MouseEvent) => {
    const button = event.target instanceof Element ? event.target.closest('button') : null
    if (event.detail < 2) firstClicked = button
    else if (button && button !== firstClicked) {
      event.preventDefault()
      event.stopPropagation()
    }
  }
  window.addEventListener('click', check, { capture: true })
}
