// Stands in for vitest when a benchmark imports the tests' builders.
import { deepStrictEqual } from 'node:assert'

/** Global, because every `importSource` evaluates this module anew. */
globalThis.builderCleanups ??= []

export const onTestFinished = (cleanup) => void globalThis.builderCleanups.push(cleanup)

export const expect = (actual) => ({ toEqual: (expected) => deepStrictEqual(actual, expected) })

/** Stops the servers and removes the folders that builders have made. */
export async function cleanUpBuilders() {
  for (const cleanup of globalThis.builderCleanups.splice(0).reverse()) await cleanup()
}
