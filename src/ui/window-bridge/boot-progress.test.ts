// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { createBootProgressStore } from './boot-progress'

/**
 * The states of the stages in page order, here the database and then the migrations.
 */
const shown = () =>
  [...document.querySelectorAll('[data-boot-stage]')].map((stage) => stage.getAttribute('data-state')).join(' ')

it('draws the start into the boot skeleton', () => {
  document.body.innerHTML = `<div id="boot-skeleton">
    <p data-boot-stage="database" data-state="active"></p><p data-boot-stage="migrations" data-state="upcoming"></p>
  </div><p id="boot-skeleton-error"></p>`
  const store = createBootProgressStore(document)
  const seen: string[] = []
  store.subscribe(() => seen.push(shown()))

  store.handleEvent({ type: 'stage-start', stageKey: 'migrations' })
  store.handleEvent({ type: 'stage-error', stageKey: 'database', message: 'Disk <full>' })
  store.handleEvent({ type: 'stage-complete', stageKey: 'database' })
  store.handleEvent({ type: 'stage-error', stageKey: 'migrations', message: 'No table' })

  // The store paints before it tells its listeners, so each entry shows the page after that event.
  // The completed database still reads "error" while the error is its own; "complete" appears once
  // the error has moved to the migrations.
  expect(seen).toEqual(['active active', 'error active', 'error active', 'complete error'])
  expect(document.getElementById('boot-skeleton-error')?.textContent).toBe('No table')
  // The database start that the store assumes at creation is not replayed.
  expect(store.replay()).toHaveLength(4)
})
