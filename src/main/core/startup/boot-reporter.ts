import type { BootProgressEvent } from '@shared/boot-stages'

interface BootReporter {
  report(event: BootProgressEvent): void
  /** Shows a failure on the current stage, unless the pipeline has shown one already. */
  fail(message: string): void
  markRendererReady(): void
}

/** Sends start-up progress to the launch window. A page that loads or reloads first gets all earlier events. */
export function createBootReporter(send: (event: BootProgressEvent) => void): BootReporter {
  const events: BootProgressEvent[] = []
  let ready = false
  let stageKey = 'database'
  let failed = false

  const deliver = (event: BootProgressEvent) => {
    events.push(event)
    if (ready) send(event)
  }
  return {
    report(event) {
      if (event.type === 'stage-start') stageKey = event.stageKey
      if (event.type === 'stage-error') failed = true
      deliver(event)
    },
    fail(message) {
      if (failed) return
      failed = true
      deliver({ type: 'stage-error', stageKey, message })
    },
    markRendererReady() {
      ready = true
      for (const event of events) send(event)
    },
  }
}
