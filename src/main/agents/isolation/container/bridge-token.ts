import type { BridgeAccess } from '../isolation'
import type { DevContainerManager } from './dev-containers'

// `devcontainer exec` takes variables only with their values, as arguments that every user of this machine can read. So
// the token reaches the container through the standard input, and lies there in a file that only the agent's user can read.
// `$0` is the id of the tab, since agents of several tabs share a container.
const FILE = '"$HOME/.ivra-bridge-token-$0"'

/** Stores the token of a tab's run in the container, and has curl try it. Rejects when the bridge refuses it. */
export function storeToken(
  manager: DevContainerManager,
  folder: string,
  tabId: string,
  { url, token }: BridgeAccess,
): Promise<unknown> {
  const script = [
    `umask 077; rm -f ${FILE}; read -r token; printf %s "$token" > ${FILE}`,
    `printf 'header = "Authorization: Bearer %s"' "$token" | curl -sf -K - "$1"`,
  ].join('\n')
  return manager.exec(folder, ['sh', '-c', script, tabId, `${url}/health`], { secret: token, input: `${token}\n` })
}

/** Gives a command in the container the tab's stored token in its environment. */
export function withStoredToken(tabId: string, command: string[]): string[] {
  return ['sh', '-c', `IVRA_BRIDGE_TOKEN=$(cat ${FILE}); export IVRA_BRIDGE_TOKEN; exec "$@"`, tabId, ...command]
}
