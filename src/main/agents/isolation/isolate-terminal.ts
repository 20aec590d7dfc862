import type { RepositoryRow } from '@main/projects'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { PtySpawnRequest } from '@shared/terminals'
import type { TerminalCommand } from '../terminals/terminal-command'
import { IsolationError } from './isolation'

/**
 * The command that runs a terminal inside its project's sandbox or container; undefined for one that belongs on the
 * host. Throws an `IsolationError` when that place is not available.
 */
export async function isolateTerminal(
  request: PtySpawnRequest,
  project: RepositoryRow,
  isRunConfig: boolean,
): Promise<TerminalCommand | undefined> {
  const isAgent = Boolean(request.runtime || request.directExec)
  switch (project.runtime_target) {
    case RuntimeTarget.DOCKER_SANDBOX:
      if (!isAgent && !(isRunConfig ? project.run_code_in_sandbox : project.open_terminals_in_sandbox)) return undefined
      throw new IsolationError('SANDBOX_PREFLIGHT_FAILED', unsupported('a Docker sandbox'))
    case RuntimeTarget.DEVCONTAINER_LOCAL:
    case RuntimeTarget.DEVCONTAINER_REMOTE:
      if (!isAgent) return undefined
      throw new IsolationError('CONTAINER_PREFLIGHT_FAILED', unsupported('a dev container'))
    default:
      return undefined
  }
}

const unsupported = (place: string) =>
  `This project is set to run this terminal in ${place}, which this version of Ivra cannot do.`
