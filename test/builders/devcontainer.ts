import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createMachine, type MachineContent, RUN_DETACHED, writeScript } from './isolated-machine'
import { temporaryFolder } from './temporary-folder'

/**
 * Puts stand-ins for `devcontainer` and `docker` into the folder `bin`, with one container that shares the folders
 * `shared` with the host. Like current versions it has no `down`. A failing `exec` repeats its arguments.
 */
export async function installDevContainer(bin: string, shared: string[], content: MachineContent = {}) {
  const folder = temporaryFolder()
  const log = join(folder, 'calls')
  const running = join(folder, 'running')
  writeFileSync(log, '')
  await createMachine(folder, Object.fromEntries(shared.map((path) => [path, path])), content)
  writeScript(
    join(bin, 'devcontainer'),
    `echo "$1 in \${DOCKER_CONTEXT:-default}" >> '${log}'
    verb=$1 workspace=$3; shift 3
    case $verb in
    up) touch '${running}'; echo 'Building'; echo '{"outcome":"success","containerId":"c0ffee"}' ;;
    exec)
      [ -e '${running}' ] || { echo "Not running: $*" >&2; exit 1; }
      variables=()
      while [ "$1" = --remote-env ]; do variables+=("$2"); shift 2; done
      command=('${folder}/enter' "$workspace" "\${variables[@]}" "$@")
      [ -t 0 ] && exec "\${command[@]}"
      ${RUN_DETACHED} ;;
    *) echo "Unknown argument: $verb" >&2; exit 1 ;;
    esac`,
  )
  writeScript(
    join(bin, 'docker'),
    `echo "docker $* in \${DOCKER_CONTEXT:-default}" >> '${log}'; rm -f '${running}'; '${folder}/halt'`,
  )
  return { calls: () => readFileSync(log, 'utf8').split('\n').filter(Boolean) }
}
