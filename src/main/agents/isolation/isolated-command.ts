import { buildExecArgs, dockerEnvironment } from './container/dev-containers'
import type { ContainerContext, SandboxContext } from './isolation'
import { sandboxExecArgs } from './sandbox/sbx'

/** A program on the host, with the variables to add to its environment. */
interface HostCommand {
  program: string
  args: string[]
  env: NodeJS.ProcessEnv
}

/**
 * The host command that runs an agent's program inside its sandbox or container, connected to Ivra's tools. Its arguments
 * hold the bridge token: do not log them.
 */
export function isolatedCommand(
  place: SandboxContext | ContainerContext,
  command: string[],
  { hasTerminal = false } = {},
): HostCommand {
  const { directory, repoRoot } = place
  const variables = {
    HAVRINDEL_MCP_SERVER: BRIDGE_SHIM,
    IVRA_TAB_ID: place.tabId,
    IVRA_BRIDGE_URL: place.bridge.url,
    IVRA_BRIDGE_TOKEN: place.bridge.token,
  }
  if (place.kind === 'container') {
    const args = buildExecArgs(repoRoot, command, { cwd: directory, variables })
    return { program: 'devcontainer', args, env: dockerEnvironment(place.dockerContext) }
  }
  const mode = hasTerminal ? '-it' : '-i'
  return { program: 'sbx', args: sandboxExecArgs(place.sandboxName, command, { mode, directory, variables }), env: {} }
}

/** The MCP server of isolated agents, relative to their working directory. */
export const BRIDGE_SHIM = '.ivra/scripts/mcp-bridge-shim'
