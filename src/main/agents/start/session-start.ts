import type { SdkSpawnRequest } from '@shared/agent-sessions'
import type { AskedRun } from '@shared/launch-params'
import type { ProjectProgram } from '@shared/project-programs'
import type { Isolation } from '../isolation/isolation'
import type { Prompts } from '../prompts/prompts'
import type { AgentSession } from '../sessions/agent-session'
import type { SessionEvents } from '../sessions/session-events'
import type { SessionScope } from '../sessions/sessions'
import type { UnfinishedMessage } from './unfinished-messages'

/** The input of a runtime that starts a session, after the steps that all runtimes share. */
export interface SessionStart extends SessionScope {
  request: SdkSpawnRequest
  isolation: Isolation
  /** The activity of the resumed conversation's agent when Ivra ended. */
  cutOffTurn: AskedRun['turn']
  /** The messages that the tab's former agent had not taken up. */
  unfinishedMessages: UnfinishedMessage[]
  /** Takes them in one of the forms that `parseUnfinishedMessages` reads. */
  storeUnfinishedMessages(messages: object[]): void
  /** The resumed conversation's agent was in plan mode. */
  isPlanMode: boolean
  storePlanMode(isPlanMode: boolean): void
  /** The request's model choice, else the one of the settings. */
  model: string | undefined
  /** The project's default branch, for an agent that must ask before it pushes there. */
  protectedBranch: string | undefined
  /** Whether the agent must ask before it pushes into another branch of origin. */
  isGuardedBranch(branch: string): Promise<boolean>
  /** The setting "Agent attribution". */
  isAttributed: boolean
  dataDir: string
  resourcesPath: string
  events: SessionEvents
  prompts: Prompts
  /** The project's directory; undefined for the help assistant. */
  projectDirectory: string | undefined
  /** Lists the programs of the project that the user has not allowed. Asked again at each start of the agent program. */
  findForbiddenPrograms(): Promise<ProjectProgram[]>
  /** The system prompt of a command, for this tab and issue. */
  loadCommandPrompt(commandName: string): Promise<string>
  /**
   * Whether the window will send the resumed agent the instructions of another command, which the conversation would
   * hold if it had taken them up.
   */
  lacksInstructions(holds: (text: string) => Promise<boolean>): Promise<boolean>
  /** Repairs and syncs the worktree. It has been done for the start; never fails. */
  prepareWorktree(): Promise<void>
}

export type StartRuntime = (start: SessionStart) => Promise<AgentSession>

/** The agent program does not know the session that was to be resumed. */
export class TranscriptNotFoundError extends Error {
  override readonly name = 'TranscriptNotFoundError'
  readonly sessionId: string

  constructor(sessionId: string) {
    super(`Session not found: ${sessionId}`)
    this.sessionId = sessionId
  }
}
