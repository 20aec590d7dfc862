import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

/** An empty folder that is gone when the test ends. */
export function temporaryFolder(): string {
  // On macOS the temporary folder is a link, and git prints where it leads.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'ivra-test-')))
  // The agents of a killed program still write for some seconds.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 20 }))
  return folder
}
