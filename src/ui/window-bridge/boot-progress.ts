/*
 * Records the events of the start and folds them into one state with reduceBootEvent. Each event
 * is stored first, then painted if there is a page, and then passed to the listeners, who
 * therefore find the page up to date. A late subscriber can catch up through the replayed copy.
 */
import { type BootProgressEvent, type BootState, initialBootState, reduceBootEvent } from '@shared/boot-stages'
import type { BootProgress } from '@shared/window-bridge/groups/startup'

interface BootProgressStore extends BootProgress {
  handleEvent(event: BootProgressEvent): void
}

/** Follows the start of the main process. With a page it also draws it there, into the boot skeleton. */
export function createBootProgressStore(page?: Document): BootProgressStore {
  const events: BootProgressEvent[] = []
  const listeners = new Set<(event: BootProgressEvent) => void>()
  let state = reduceBootEvent(initialBootState, { type: 'stage-start', stageKey: 'database' })

  return {
    handleEvent(event) {
      events.push(event)
      const previous = state
      state = reduceBootEvent(previous, event)
      if (page) paintSkeleton(page, previous, state)
      // Loops over a copy, since a Set would also visit a listener added during this event.
      for (const listener of [...listeners]) listener(event)
    },
    replay: () => [...events],
    subscribe(callback) {
      // A wrapper for each call keeps two subscriptions of the same callback apart, so stopping
      // one leaves the other.
      const listener = (event: BootProgressEvent) => callback(event)
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

function paintSkeleton(page: Document, previous: BootState, state: BootState): void {
  // The error overrides the state of its own stage only.
  const shown = ({ stages, error }: BootState, key: keyof BootState['stages']) =>
    error?.stageKey === key ? 'error' : stages[key]

  for (const key of Object.keys(state.stages) as (keyof BootState['stages'])[]) {
    if (shown(state, key) === shown(previous, key)) continue
    page.querySelector(`#boot-skeleton [data-boot-stage="${key}"]`)?.setAttribute('data-state', shown(state, key))
  }
  if (state.error && state.error !== previous.error) {
    const text = page.getElementById('boot-skeleton-error')
    if (text) text.textContent = state.error.message
  }
}
