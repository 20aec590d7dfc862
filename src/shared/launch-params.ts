import type { SdkSpawnRequest } from './agent-sessions'
import type { ChatAttachment } from './chat-attachments'

/**
 * How a tab's agent was started, as the tab's record keeps it in JSON. A window resumes the agent by it, or begins its
 * run anew.
 */
export interface LaunchParams
  extends Pick<
    SdkSpawnRequest,
    'commandPath' | 'isChosenByAgent' | 'issueId' | 'preferredModel' | 'role' | 'helpMode'
  > {
  run?: AskedRun
}

/** What was asked of the tab's agent last. It is stored before anything is prepared, so that no typed task is lost. */
export interface AskedRun {
  id: string
  /**
   * "asked" until the agent first answers. A run that was cut off before then is begun anew, a later one is resumed.
   * "failed": the agent could not be started, and the user may try again.
   */
  state: 'asked' | 'failed' | 'answered'
  /** What a new start needs besides the other parameters. Dropped once the agent has answered. */
  command?: string
  text?: string
  attachments?: ChatAttachment[]
  effort?: string
  /** Why the start has failed. */
  failure?: string
}

/** Invalid JSON counts as empty. */
export function parseLaunchParams(json: string | null | undefined): LaunchParams {
  try {
    const { commandPath, isChosenByAgent, issueId, preferredModel, role, helpMode, run } = JSON.parse(json || '{}')
    return {
      ...(typeof commandPath === 'string' && commandPath && { commandPath }),
      ...(isChosenByAgent && { isChosenByAgent }),
      ...(issueId && { issueId }),
      ...(preferredModel && { preferredModel }),
      ...(role && { role }),
      ...(helpMode && { helpMode }),
      ...(typeof run?.state === 'string' && { run }),
    }
  } catch {
    return {}
  }
}

/** The run that still has to be started, if the tab has one. */
export function unstartedRunOf(launchParams: string | null | undefined): AskedRun | undefined {
  const { run } = parseLaunchParams(launchParams)
  return run && run.state !== 'answered' ? run : undefined
}
