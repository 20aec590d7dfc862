import type { SdkSpawnRequest } from '@shared/agent-sessions'
import type { AgentTab } from '@ui/project'

type LaunchParams = Pick<SdkSpawnRequest, 'commandPath' | 'issueId' | 'preferredModel' | 'role' | 'helpMode'>

/** What the main process stored so that the tab's session can be resumed. Invalid JSON counts as empty. */
export function launchParamsOf({ launchParams }: AgentTab): LaunchParams {
  try {
    const { commandPath, isChosenByAgent, issueId, preferredModel, role, helpMode } = JSON.parse(launchParams || '{}')
    return {
      ...(typeof commandPath === 'string' && commandPath && { commandPath }),
      ...(isChosenByAgent && { isChosenByAgent }),
      ...(issueId && { issueId }),
      ...(preferredModel && { preferredModel }),
      ...(role && { role }),
      ...(helpMode && { helpMode }),
    }
  } catch {
    return {}
  }
}
