import { type Stats, unwatchFile, watchFile } from 'node:fs'
import { join } from 'node:path'
import { WORKFLOW_PATH } from '../records/workflow-file'

const INTERVAL_MS = 2000

/** Calls `onChange` when someone has edited the project's workflow files, until the returned function is called. */
export function watchWorkflow(directory: string, onChange: () => void): () => void {
  const paths = [WORKFLOW_PATH, '.ivra/custom-workflows.json'].map((path) => join(directory, path))
  // Reading a file counts as a change too.
  const compare = (now: Stats, before: Stats) => {
    if (now.mtimeMs !== before.mtimeMs) onChange()
  }
  // Polled, because editors replace the file, and its folder may not be there yet.
  for (const path of paths) watchFile(path, { interval: INTERVAL_MS, persistent: false }, compare)
  return () => {
    for (const path of paths) unwatchFile(path, compare)
  }
}
