import { type FocusEvent, type KeyboardEvent, useEffect, useRef } from 'react'
import { nearestBox, SIDE_OF_KEY } from './nearest-box'
import { showCard } from './show-card'

/**
 * Makes all cards one stop for the Tab key: arrow keys go from card to card, and Tab goes through what the current card
 * offers. Each card is marked `data-card`, and in it the element that takes the focus `data-main`; whatever can be
 * focused in a card has the tab index -1.
 */
export function useCardKeys() {
  const current = useRef<HTMLElement>(null)
  const moves = useRef<MutationObserver>(null)

  /** The card that had the focus last, or else the first one. */
  const lastCardOf = (area: HTMLElement) =>
    current.current?.isConnected ? current.current : area.querySelector<HTMLElement>('[data-card]')

  /**
   * A card that moves to another column, or out of the part that is drawn, takes the focus with it, and so does a button
   * that its card no longer offers. The browser reports no blur. The focus goes to the card, wherever it is now, or else
   * to the one beside its old place.
   */
  const followCard = (area: HTMLElement) => {
    moves.current ??= new MutationObserver((records) => {
      const lost = current.current
      if (!lost) return
      const isFocusLost = document.activeElement === document.body
      if (lost.isConnected) {
        if (isFocusLost) mainOf(lost)?.focus({ preventScroll: true })
        return
      }
      area.tabIndex = 0
      if (!isFocusLost) return
      const id = lost.dataset.card
      const sameCard = [...area.querySelectorAll<HTMLElement>('[data-card]')].find(({ dataset }) => dataset.card === id)
      const place = records.find(({ removedNodes }) => [...removedNodes].some((node) => node.contains(lost)))
      const beside = [place?.nextSibling, place?.previousSibling].map((node) =>
        node instanceof HTMLElement ? mainOf(node) : undefined,
      )
      const next = (id !== 'true' && mainOf(sameCard)) || beside.find(Boolean)
      next?.focus({ preventScroll: true })
    })
    moves.current.observe(area, { childList: true, subtree: true })
  }
  useEffect(() => () => moves.current?.disconnect(), [])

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
      followCard(currentTarget)
      for (const control of controlsOf(card)) control.tabIndex = 0
    },

    onBlur({ currentTarget, relatedTarget }: FocusEvent<HTMLElement>) {
      if (currentTarget.contains(relatedTarget)) return
      currentTarget.tabIndex = 0
      moves.current?.disconnect()
      leaveCard()
    },

    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      const side = SIDE_OF_KEY[event.key]
      const card = (event.target as Element).closest('[data-card]')
      if (!side || !card || event.defaultPrevented) return
      event.preventDefault()
      showCard(card)
      const others = [...event.currentTarget.querySelectorAll('[data-card]')].filter((other) => other !== card)
      const next = nearestBox(card.getBoundingClientRect(), side, others, (other) => other.getBoundingClientRect())
      mainOf(next)?.focus({ preventScroll: true })
      next?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    },
  }
}

const mainOf = (card: Element | null | undefined) => card?.querySelector<HTMLElement>('[data-main]')
const controlsOf = (card: Element | null) => card?.querySelectorAll<HTMLElement>('[tabindex]') ?? []
