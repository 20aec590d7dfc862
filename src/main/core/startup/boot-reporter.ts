import type { BootProgressEvent } from '@shared/boot-stages'

export interface BootReporter {
  report(event: BootProgressEvent): void
  /** Shows a failure on the current stage, unless the pipeline has shown one already. */
  fail(message: string): void
  markRendererReady(): void
}

/** Tells the launch window how the start goes on. Each page that it loads first gets all that happened before. */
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
