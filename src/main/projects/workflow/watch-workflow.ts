import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { pathExists } from '@main/core/files/path-exists'
import { WORKFLOW_PATH } from '../records/workflow-file'

const INTERVAL_MS = 2000

/** Calls `onChange` when someone has edited the project's workflow files, until the returned function is called. */
export function watchWorkflow(directory: string, onChange: () => void): () => void {
  const paths = [WORKFLOW_PATH, '.ivra/custom-workflows.json'].map((path) => join(directory, path))
  const readTimes = () =>
    Promise.all(
      paths.map((path) =>
        stat(path).then(
          ({ mtimeMs }) => mtimeMs,
          () => 0,
        ),
      ),
    )
  let isStopped = false
  let timer: NodeJS.Timeout | undefined

  // Polled, because editors replace the file, and its folder may not be there yet.
  async function poll(before?: number[]): Promise<void> {
    const now = await readTimes()
    if (isStopped) return
    if (before && `${now}` !== `${before}`) onChange()
    timer = setTimeout(async () => {
      // `watchFile` would block two threads of this process while a network disk is away.
      await pathExists(directory)
      if (!isStopped) await poll(now)
    }, INTERVAL_MS).unref()
  }

  void poll()
  return () => {
    isStopped = true
    clearTimeout(timer)
  }
}
