export interface BootSnapshot {
  /** A `CapabilityLevel` of the call schema. */
  capabilityLevel: number
  primaryRepoId: string | null
}

export interface StartupConfig {
  primaryRepoId: string | null
}

export interface PendingDirectory {
  directoryPath: string
}

export interface CompleteStartupRequest {
  repoId: string
  trackerPreference?: string
}

export interface StartupExecResult {
  stdout: string
  stderr: string
  exitCode: number
  /** The command was ended at its time limit, and may have changed a part of the worktree. */
  hasTimedOut?: true
}

/** The query that makes a project's page start connecting that tracker. */
export function trackerPreferenceQuery(trackerPreference: string | undefined): string {
  return trackerPreference ? `?trackerPreference=${encodeURIComponent(trackerPreference)}` : ''
}
