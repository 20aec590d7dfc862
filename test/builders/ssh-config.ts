import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { temporaryFolder } from './temporary-folder'

/** Lets `ssh` read this text as the user's configuration. */
export function useSshConfig(text: string): void {
  const folder = temporaryFolder()
  const config = join(folder, 'config')
  writeFileSync(config, text)
  const ssh = execFileSync('which', ['ssh'], { encoding: 'utf8' }).trim()
  writeFileSync(join(folder, 'ssh'), `#!/bin/sh\nexec ${ssh} -F ${config} "$@"\n`, { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  onTestFinished(() => void vi.unstubAllEnvs())
}
