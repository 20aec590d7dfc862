import { execFileSync } from 'node:child_process'
import { appendFileSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import type { Place } from './program'

/**
 * Lets a test stop the program in the middle of its work with git: a command that contains a held text waits until
 * `release`, or until the end of the test.
 */
export function holdGit({ home }: Place) {
  const [held, log] = [join(home, 'held-git'), join(home, 'held-git.log')]
  const git = execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  const script = `#!/bin/sh
isHeld() { [ -e '${held}' ] && echo "$*" | grep -qFf '${held}'; }
if isHeld "$@"; then echo "$*" >> '${log}'; fi
while isHeld "$@"; do sleep 0.1; done
exec '${git}' "$@"
`
  writeFileSync(join(home, 'bin', 'git'), script, { mode: 0o755 })
  const release = () => rmSync(held, { force: true })
  onTestFinished(release)
  return {
    release,
    hold: (text: string) => appendFileSync(held, `${text}\n`),
    untilHeld: (text: string) =>
      expect.poll(() => (existsSync(log) ? readFileSync(log, 'utf8') : ''), { timeout: 60_000 }).toContain(text),
  }
}
