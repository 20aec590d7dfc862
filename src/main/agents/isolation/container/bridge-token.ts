import type { DevContainerManager } from './dev-containers'

// `devcontainer exec` takes variables only with their values, as arguments that every user of this machine can read. So
// the token reaches the container through the standard input, and lies there in a file that only the agent's user can read.
const FILE = '"$HOME/.ivra-bridge-token"'

/** Stores the token in the container, and has curl ask an address with it. Rejects when the answer is a refusal. */
export function storeToken(manager: DevContainerManager, folder: string, token: string, url: string): Promise<unknown> {
  const script = [
    `umask 077; rm -f ${FILE}; read -r token; printf %s "$token" > ${FILE}`,
    `printf 'header = "Authorization: Bearer %s"' "$token" | curl -sf -K - "$0"`,
  ].join('\n')
  return manager.exec(folder, ['sh', '-c', script, url], { secret: token, input: `${token}\n` })
}

/** Gives a command in the container the stored token in its environment. */
export function withStoredToken(command: string[]): string[] {
  return ['sh', '-c', `IVRA_BRIDGE_TOKEN=$(cat ${FILE}); export IVRA_BRIDGE_TOKEN; exec "$0" "$@"`, ...command]
}
