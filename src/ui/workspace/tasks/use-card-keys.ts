import { type FocusEvent, type KeyboardEvent, useRef } from 'react'
import { nearestBox, SIDE_OF_KEY } from './nearest-box'

/**
 * Makes all cards one stop for the Tab key: arrow keys go from card to card, and Tab goes through what the current card
 * offers. Each card is marked `data-card`, and in it the element that takes the focus `data-main`; whatever can be
 * focused in a card has the tab index -1.
 */
export function useCardKeys() {
  const current = useRef<HTMLElement>(null)

  /** The card that had the focus last, or else the first one. */
  const lastCardOf = (area: HTMLElement) =>
    current.current?.isConnected ? current.current : area.querySelector<HTMLElement>('[data-card]')

  const leaveCard = () => {
    for (const control of controlsOf(current.current)) control.tabIndex = -1
  }

  return {
    tabIndex: 0,

    onFocus({ target, currentTarget }: FocusEvent<HTMLElement>) {
      if (target === currentTarget) {
        // A click beside the cards comes here too, and must not scroll them.
        mainOf(lastCardOf(currentTarget))?.focus({ preventScroll: !currentTarget.matches(':focus-visible') })
        return
      }
      // Else going back with Shift+Tab would end here, and go forward again.
      currentTarget.tabIndex = -1
      // From a control between the cards, Tab and Shift+Tab must still reach a card.
      const card = target.closest<HTMLElement>('[data-card]') ?? lastCardOf(currentTarget)
      if (!card) return
      if (card !== current.current) leaveCard()
      current.current = card
      for (const control of controlsOf(card)) control.tabIndex = 0
    },

    onBlur({ currentTarget, relatedTarget }: FocusEvent<HTMLElement>) {
      if (currentTarget.contains(relatedTarget)) return
      currentTarget.tabIndex = 0
      leaveCard()
    },

    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      const side = SIDE_OF_KEY[event.key]
      const card = (event.target as Element).closest('[data-card]')
      if (!side || !card || event.defaultPrevented) return
      event.preventDefault()
      const others = [...event.currentTarget.querySelectorAll('[data-card]')].filter((other) => other !== card)
      const next = nearestBox(card.getBoundingClientRect(), side, others, (other) => other.getBoundingClientRect())
      mainOf(next)?.focus({ preventScroll: true })
      next?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    },
  }
}

const mainOf = (card: Element | null | undefined) => card?.querySelector<HTMLElement>('[data-main]')
const controlsOf = (card: Element | null) => card?.querySelectorAll<HTMLElement>('[tabindex]') ?? []
