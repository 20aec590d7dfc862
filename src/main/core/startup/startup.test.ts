import type { BootProgressEvent } from '@shared/boot-stages'
import { expect, it } from 'vitest'
import { createBootReporter } from './boot-reporter'
import { runPipeline, type StartupStep } from './pipeline'

const step = (name: string, stageKey: string, result = { success: true }, successMessage?: string): StartupStep => ({
  name,
  stageKey,
  successMessage,
  execute: async () => result,
})

it('stops at the first failing step and tells everyone', async () => {
  const texts: string[] = []
  const events: BootProgressEvent[] = []
  const failure = { success: false, error: 'Migration failed: disk full' }
  const steps = [
    step('Opening', 'database', undefined, 'Open'),
    step('Warming up', 'database'),
    step('Migrating', 'migrations', failure),
    step('Serving', 'services'),
  ]

  const result = await runPipeline(
    steps,
    (text) => texts.push(text),
    undefined,
    (event) => events.push(event),
  )

  expect(result).toEqual({ success: false, error: failure.error, failedStep: 'Migrating' })
  expect(texts).toEqual([
    'Opening',
    'Open',
    'Warming up',
    'Warming up complete',
    'Migrating',
    'Error: Migration failed: disk full',
  ])
  expect(events.slice(-2)).toEqual([
    { type: 'stage-start', stageKey: 'migrations' },
    { type: 'stage-error', stageKey: 'migrations', message: failure.error },
  ])
})

it('holds boot events back until a page is ready, and shows each failure once in every page', () => {
  const sent: BootProgressEvent[] = []
  const reporter = createBootReporter((event) => sent.push(event))
  reporter.report({ type: 'stage-start', stageKey: 'migrations' })
  reporter.fail('Fatal: out of luck')
  reporter.fail('Error: again')
  expect(sent).toEqual([])

  reporter.markRendererReady()
  const all = [
    { type: 'stage-start', stageKey: 'migrations' },
    { type: 'stage-error', stageKey: 'migrations', message: 'Fatal: out of luck' },
  ]
  expect(sent).toEqual(all)
  reporter.markRendererReady()
  expect(sent).toEqual([...all, ...all])
})
