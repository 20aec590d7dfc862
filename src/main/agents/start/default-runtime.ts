import type { AgentRuntime } from '@shared/agent-sessions'
import { CLAUDE_CODE_MISSING, findOnPath, resolveBinary } from '../programs/find-program'

/** The runtime of an agent on this machine for which no model was chosen. Fails when its program is missing. */
export async function findDefaultRuntime(hasUsedClaude: () => boolean): Promise<AgentRuntime> {
  const hasClaude = await resolveBinary('claude', process).then(Boolean, () => false)
  if (hasClaude) return 'claude'
  if (!(await findOnPath('opencode', process))) {
    throw new Error(
      'Claude Code was not found on your PATH, and neither was OpenCode. Install one of them, then restart Ivra.',
    )
  }
  // Claude Code may only be updating itself, and the user has not agreed to send the code to another provider.
  if (hasUsedClaude()) {
    throw new Error(`${CLAUDE_CODE_MISSING} To go on with OpenCode, choose one of its models in the settings.`)
  }
  return 'opencode'
}
