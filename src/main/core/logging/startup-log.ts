import { appendFileSync, mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'

export interface StartupLog {
  log(text: string): void
}

/** The plain log of one run's milestones. It works before any service exists and while everything else fails. */
export class BootstrapLogger implements StartupLog {
  readonly logPath: string

  constructor(dataDir: string, version: string) {
    const folder = join(dataDir, 'logs')
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    this.logPath = join(folder, 'startup.log')
    try {
      renameSync(this.logPath, join(folder, 'startup-previous.log'))
    } catch {
      // The first run has none to keep; one that cannot be moved is continued.
    }
    this.log(`App starting v${version}`)
  }

  log(text: string): void {
    try {
      appendFileSync(this.logPath, `[${new Date().toISOString()}] ${text}\n`)
    } catch {
      // Nowhere is left to report it.
    }
  }
}
