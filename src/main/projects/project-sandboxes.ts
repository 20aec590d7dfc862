import type { RepositoryRow } from './records/repository-record'

/** The operations on Docker sandboxes that projects need. For a project without a sandbox they do nothing. */
export interface ProjectSandboxes {
  /** These two never fail, and take effect in the order in which they are called. */
  acquireForWindow(project: RepositoryRow): Promise<void>
  releaseForWindow(projectId: string): Promise<void>
  /** Starts or stops the sandbox of the project's window, in the background, as its settings now say. */
  reconcileSandbox(project: RepositoryRow): void
  configOf(project: RepositoryRow): SandboxConfig | undefined
  /** Runs a program in a directory of a sandbox, for ten seconds at most, and gives its output. */
  runInSandbox(sandboxName: string, directory: string, command: string[]): Promise<string>
}

export type RunInSandbox = ProjectSandboxes['runInSandbox']

export interface SandboxConfig {
  sandboxName: string
  /** The project's directory in the sandbox. */
  clonePath: string
  /** From a worktree's path on the host to its path in the sandbox. */
  worktreeMap: ReadonlyMap<string, string>
}
