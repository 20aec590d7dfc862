import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

const RETRIES = 100
const RETRY_DELAY_MS = 200

/** An empty folder that is gone when the test ends. */
export function temporaryFolder(): string {
  // On macOS the temporary folder is a link, and git prints where it leads.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'ivra-test-')))
  onTestFinished(() => remove(folder))
  return folder
}

/** The agents of a killed program still write for some seconds. Node's own `maxRetries` ignores files made meanwhile. */
function remove(folder: string, retries = RETRIES): void {
  try {
    rmSync(folder, { recursive: true, force: true })
  } catch (error) {
    if (retries === 0) throw error
    // Not by a timer, which the test may have replaced.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RETRY_DELAY_MS)
    remove(folder, retries - 1)
  }
}
