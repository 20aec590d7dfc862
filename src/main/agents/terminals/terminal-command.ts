import type { AgentMark } from '../processes/supervisor'

/** A program with its arguments, ready to run on a pseudo-terminal. */
export interface TerminalCommand {
  program: string
  args: string[]
  /** On the host. */
  cwd: string
  env: NodeJS.ProcessEnv
  /** For an agent on the host. What it runs in the background ends with it. */
  mark?: AgentMark
  /** Removed when the terminal has ended. */
  temporaryFolder?: string
}
