/** Scrolls a card into view after the user has scrolled it away, and has its list draw the cards beside it at once. */
export function showCard(card: Element): void {
  card.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  // The browser reports the scrolling only with the next frame.
  card.closest('[data-scroller]')?.dispatchEvent(new Event('scroll'))
}
