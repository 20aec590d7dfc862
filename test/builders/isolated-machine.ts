import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'
import { writeFiles } from './files'

/** Stand-ins for sandboxes and containers need Linux's user and mount namespaces. */
export const canIsolate = spawnSync('unshare', ['-Urm', 'true']).status === 0

export interface MachineContent {
  /** By name: the host's programs that can be started inside, besides `node` and the system's own. */
  programs?: Record<string, string>
  /** The whole environment inside, besides HOME and PATH. */
  env?: Record<string, string>
}

/**
 * The part of a stand-in's script that runs the words of `command` as `docker exec -i` does: when the script is killed,
 * the command loses its input and goes on. The inner parentheses keep it from being a descendant of the script.
 */
export const RUN_DETACHED = `
  pipes=$(mktemp -d); mkfifo "$pipes/in" "$pipes/out"
  relay='"$@" < "$0/in" | { trap "" PIPE; cat > "$0/out" 2> /dev/null; cat > /dev/null; }; echo $PIPESTATUS > "$0/code"'
  (setsid bash -c "$relay" "$pipes" "\${command[@]}" &)
  cat > "$pipes/in" <&0 &
  cat "$pipes/out"
  for pass in {1..100}; do [ ! -s "$pipes/code" ] || exit "$(< "$pipes/code")"; sleep 0.01; done
  exit 137`

/**
 * Makes a stand-in for the inside of a container in `folder`. It has a /tmp, /home and /run of its own, so it sees none of
 * a test's files except `mounts` (from the path inside to the host's). The network is the host's.
 *
 * `<folder>/enter <directory> [NAME=value]... <command>...` runs a command there, and `<folder>/halt` kills all that run there.
 */
export async function createMachine(
  folder: string,
  mounts: Record<string, string>,
  { programs, env }: MachineContent,
): Promise<void> {
  const own = (path: string) => (/^\/(tmp|home|run)\//.test(path) ? join(folder, path) : path)
  const binaries = Object.entries({ node: process.execPath, ...programs })
  const table = [
    ...Object.entries(mounts).map(([inside, source]) => [
      source,
      own(inside),
      inside.startsWith('/run/') ? 'bind,ro' : 'bind',
    ]),
    ...binaries.map(([name, program]) => [realpathSync(program), own(`/run/bin/${name}`), 'bind']),
    [join(folder, 'hosts'), '/etc/hosts', 'bind'],
    // /tmp comes last, since it hides this folder.
    ...['/run', '/home', '/tmp'].map((path) => [join(folder, path), path, 'rbind']),
  ]
  for (const path of [...Object.keys(mounts).map(own), join(folder, 'tmp')]) {
    mkdirSync(path, { recursive: true })
  }
  const variables = { HOME: '/home/agent', PATH: '/run/bin:/usr/bin:/bin', ...env }
  writeFiles(folder, {
    fstab: table.map(([source, target, options]) => `${source} ${target} none ${options} 0 0\n`).join(''),
    hosts: '127.0.0.1 localhost host.docker.internal\n',
    env: Object.entries(variables)
      .map(([name, value]) => `${name}=${value}\n`)
      .join(''),
    'home/agent/.gitconfig': '[user]\n  name = Agent\n  email = agent@example.com\n',
    ...Object.fromEntries(binaries.map(([name]) => [`run/bin/${name}`, ''])),
  })
  // Holds the namespaces until its input closes: mounting anew for every command would be slow.
  const hold = 'mount -a -T "$0"; echo ready; read'
  const keeper = spawn('unshare', ['-Urm', 'bash', '-ec', hold, join(folder, 'fstab')], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  onTestFinished(() => {
    execFileSync(join(folder, 'halt'))
    keeper.kill()
  })
  await once(keeper.stdout, 'data')

  writeScript(
    join(folder, 'enter'),
    `directory=$1; shift
    mapfile -t variables < '${folder}/env'
    exec nsenter -t ${keeper.pid} -U -m --preserve-credentials env -i -C "$directory" "\${variables[@]}" "$@"`,
  )
  writeScript(
    join(folder, 'halt'),
    `for process in /proc/[0-9]*; do
      [ "$process" != /proc/${keeper.pid} ] && [ "$process/ns/mnt" -ef /proc/${keeper.pid}/ns/mnt ] || continue
      kill -KILL "\${process#/proc/}" || true
    done`,
  )
}

export function writeScript(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, `#!/bin/bash\nset -e\n${text}\n`, { mode: 0o755 })
}
