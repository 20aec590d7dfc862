import { errorMessageOf } from '@shared/error-message'
import type { BridgeAccess } from '../isolation'
import { commandCheck, type PreflightResult, runChecks } from '../preflight'
import { storeToken } from './bridge-token'
import type { DevContainerManager } from './dev-containers'

const SIGN_IN_PROBE = ['claude', '--output-format', 'json', '-p', 'respond with exactly: ok', '--max-turns', '1']

const UNKNOWN_HOST =
  'The container does not know its host. Add "runArgs": ["--add-host=host.docker.internal:host-gateway"] to devcontainer.json, then rebuild the container.'
const UNREACHABLE = 'Bridge HTTP endpoint not reachable from container — check that bridge HTTP is enabled in Settings'

/** Checks a container that has been started: it must hold a signed-in Claude Code and reach the HTTP bridge. */
export function validateContainerBeforeSpawn(
  manager: DevContainerManager,
  folder: string,
  tabId: string,
  bridge: BridgeAccess,
): Promise<PreflightResult> {
  const inside = (command: string[]) => () => manager.exec(folder, command)

  return runChecks('devcontainer', [
    commandCheck('container_running', () => inside(['sh', '-c', ':'])().catch(() => manager.upAgain(folder)), {
      passed: 'Container is running',
      failed: 'Container not running',
    }),
    commandCheck('binary_available', inside(['which', 'claude']), {
      passed: 'claude CLI found in container',
      failed: 'claude CLI not found in container — install it via your Dockerfile or a dev container Feature',
    }),
    commandCheck('claude_authenticated', inside(SIGN_IN_PROBE), {
      passed: 'Claude CLI is authenticated inside the container',
      failed: `Claude is not logged in inside the container. Open a terminal and run:\n\n  devcontainer exec --workspace-folder ${folder} claude auth login\n\nThen retry the session.`,
    }),
    commandCheck('bridge_reachable', inside(['curl', '-sf', '-v', `${bridge.url}/health`]), {
      passed: 'Bridge HTTP endpoint reachable',
      // Docker gives containers a name for their host by itself on macOS and Windows only.
      failed: (error) => (/could not resolve host/i.test(errorMessageOf(error)) ? UNKNOWN_HOST : UNREACHABLE),
    }),
    commandCheck('token_valid', () => storeToken(manager, folder, tabId, bridge), {
      passed: 'Bearer token authentication successful',
      failed: 'Bearer token authentication failed — regenerate the token in Settings',
    }),
  ])
}
