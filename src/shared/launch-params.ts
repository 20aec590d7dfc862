import type { SdkSpawnRequest } from './agent-sessions'
import type { ChatAttachment } from './chat-attachments'
import { commandNameOfPath } from './command-name'

/**
 * The parameters with which a tab's agent was started. The tab's record stores them as JSON, to resume the agent or to
 * start its run again.
 */
export interface LaunchParams
  extends Pick<
    SdkSpawnRequest,
    'commandPath' | 'isChosenByAgent' | 'issueId' | 'preferredModel' | 'effort' | 'role' | 'helpMode'
  > {
  run?: AskedRun
  /** The agent plans and changes nothing, also when it is resumed. */
  isPlanMode?: boolean
}

/** The latest task of a tab's agent. It is stored before anything is prepared, so that no typed text is lost. */
export interface AskedRun {
  id: string
  /**
   * "asked" until the agent first answers. A run that was cut off before then is begun anew, a later one is resumed.
   * "failed": the agent could not be started, and the user may try again. "forwarded": the running agent was given
   * another command, whose instructions the window has yet to send. "instructed": it has sent them, and a restart still
   * has to find them in the conversation.
   */
  state: 'asked' | 'failed' | 'answered' | 'forwarded' | 'instructed'
  /**
   * Set while the agent has something to do. "background": its turn is over, and a command or sub-agent in the
   * background will begin the next one. "stopped": the user has stopped it, and it must not go on by itself. "ended":
   * the agent of a chat has ended its own session, within a turn that its conversation leaves open.
   */
  turn?: 'working' | 'asking' | 'background' | 'stopped' | 'ended'
  /** The following fields are needed only to start the run again, and are dropped once the agent has answered. */
  command?: string
  issueUri?: string
  text?: string
  attachments?: ChatAttachment[]
  /** The model that was picked for this task. Without it, the settings at the time of the start hold. */
  model?: string
  /** Why the start has failed. */
  failure?: string
}

/** Tells of each field whether a value counts as set. */
const IS_SET: Record<keyof LaunchParams, (value: unknown) => boolean> = {
  commandPath: (path) => typeof path === 'string' && path !== '',
  isChosenByAgent: Boolean,
  issueId: Boolean,
  preferredModel: Boolean,
  effort: Boolean,
  role: Boolean,
  helpMode: Boolean,
  run: (run) => typeof (run as AskedRun | null | undefined)?.state === 'string',
  isPlanMode: (isPlanMode) => isPlanMode === true,
}

/** Invalid JSON counts as empty. */
export function parseLaunchParams(json: string | null | undefined): LaunchParams {
  try {
    return pickLaunchParams(JSON.parse(json || '{}'))
  } catch {
    return {}
  }
}

export function pickLaunchParams(source: object): LaunchParams {
  const values = new Map(Object.entries(source))
  const fields = Object.entries(IS_SET).filter(([field, isSet]) => isSet(values.get(field)))
  return Object.fromEntries(fields.map(([field]) => [field, values.get(field)]))
}

/** Whether the agent's conversation may end within a turn that nobody wants to go on. */
export const isGivenUpTurn = (turn: AskedRun['turn']) => turn === 'stopped' || turn === 'ended'

/** The run that still has to be started, if the tab has one. */
export function unstartedRunOf(launchParams: string | null | undefined): AskedRun | undefined {
  const { run } = parseLaunchParams(launchParams)
  return run?.state === 'asked' || run?.state === 'failed' ? run : undefined
}

/** The command whose instructions may not have reached the tab's agent, if there is one. */
export function forwardedCommandOf(launchParams: string | null | undefined) {
  const { run, commandPath } = parseLaunchParams(launchParams)
  if (!commandPath || (run?.state !== 'forwarded' && run?.state !== 'instructed')) return undefined
  return { key: commandNameOfPath(commandPath), path: `.ivra/${commandPath}`, isSent: run.state === 'instructed' }
}
