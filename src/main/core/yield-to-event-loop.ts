import { setImmediate } from 'node:timers/promises'

/** Lets timers and waiting I/O run. One immediate is not enough: after an I/O callback it runs before both. */
export async function yieldToEventLoop(): Promise<void> {
  await setImmediate()
  await setImmediate()
}
