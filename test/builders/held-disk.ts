import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { onTestFinished } from 'vitest'
import { holdGit } from './held-git'
import type { Place } from './program'

/** Lets a test take a folder's disk away as when its server is lost: nothing on it answers until it is back. */
export function createHeldDisk(place: Place, folder: string) {
  const git = holdGit(place)
  const mark = `${folder}.away`
  const bringBack = () => {
    rmSync(mark, { force: true })
    git.release()
  }
  onTestFinished(bringBack)
  return {
    env: { HELD_DISK: folder, NODE_OPTIONS: `--require ${join(import.meta.dirname, 'held-disk.cjs')}` },
    async takeAway() {
      git.hold(folder)
      // Ivra reads files right after git has answered, and would be blocked by a disk that goes away at that very moment.
      await setTimeout(1000)
      writeFileSync(mark, '')
    },
    bringBack,
  }
}
