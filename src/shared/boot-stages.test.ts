import { expect, it } from 'vitest'
import { type BootProgressEvent, initialBootState, reduceBootEvent } from './boot-stages'

const start = (stageKey: string): BootProgressEvent => ({ type: 'stage-start', stageKey })
const complete = (stageKey: string): BootProgressEvent => ({ type: 'stage-complete', stageKey })
const fail = (stageKey: string, message: string): BootProgressEvent => ({ type: 'stage-error', stageKey, message })
const allComplete = ['database', 'migrations', 'services', 'setup'].map(complete)

it.each([
  {
    name: 'stages may overlap',
    events: [start('database'), start('migrations')],
    shown: 'active active upcoming upcoming upcoming',
  },
  {
    name: 'a stage never goes back',
    events: [complete('database'), start('database')],
    shown: 'complete upcoming upcoming upcoming upcoming',
  },
  { name: 'the interface follows the four', events: allComplete, shown: 'complete complete complete complete active' },
  {
    name: 'an error holds the interface back',
    events: [...allComplete, fail('setup', 'No git')],
    shown: 'complete complete complete complete upcoming',
    error: { stageKey: 'setup', message: 'No git' },
  },
  {
    name: 'a later error replaces the first',
    events: [fail('database', 'a'), fail('services', 'b')],
    shown: 'upcoming upcoming upcoming upcoming upcoming',
    error: { stageKey: 'services', message: 'b' },
  },
  {
    name: 'unknown stages change nothing',
    events: [start('toString'), fail('network', 'x')],
    shown: 'upcoming upcoming upcoming upcoming upcoming',
  },
])('$name', ({ events, shown, error = null }) => {
  const state = events.reduce(reduceBootEvent, initialBootState)

  expect(Object.values(state.stages).join(' ')).toBe(shown)
  expect(state.error).toEqual(error)
})
