/** A program with its arguments, ready to run on a pseudo-terminal. */
export interface TerminalCommand {
  program: string
  args: string[]
  /** On the host. */
  cwd: string
  env: NodeJS.ProcessEnv
  /** Removed when the terminal has ended. */
  temporaryFolder?: string
}
