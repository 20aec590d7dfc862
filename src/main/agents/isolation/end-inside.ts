import { logger } from '@main/core/logging/logger'
import { errorMessageOf } from '@shared/error-message'
import { SupervisedProcess } from '../processes/supervisor'
import { buildExecArgs, dockerEnvironment } from './container/dev-containers'
import { type HostCommand, RUN_VARIABLE } from './isolated-command'
import type { ContainerContext, SandboxContext } from './isolation'
import { runIsolationProgram } from './run-isolation-program'
import { sandboxExecArgs } from './sandbox/sbx'

const TIMEOUT_MS = 10_000

/**
 * Sends SIGTERM, unless `$1` is KILL, and kills what is left after two seconds. Every command of an agent inherits the
 * variable `$0`; this script has none.
 */
const END_MARKED = `
  find_marked() { grep -ls "$0" /proc/[0-9]*/environ | cut -d/ -f3; }
  if [ "$1" != KILL ]; then
    kill $(find_marked)
    for pass in 1 2 3 4 5 6 7 8 9 10; do [ "$(find_marked)" ] && sleep 0.2; done
  fi
  for pass in 1 2 3 4 5; do
    found=$(find_marked)
    [ "$found" ] || exit 0
    kill -9 $found
    sleep 0.1
  done`

/** The command words that end all processes with a variable, inside a sandbox or container. */
export const endMarked = (variable: string, signal: 'TERM' | 'KILL' = 'KILL') => [
  ...['sh', '-c', END_MARKED, variable, signal],
]

/** Ends an agent with everything that it has started. Answers whether its place could be reached. */
export async function endInside(place: SandboxContext | ContainerContext, signal: 'TERM' | 'KILL'): Promise<boolean> {
  const command = endMarked(`${RUN_VARIABLE}=${place.runId}`, signal)
  const [program, args, env] =
    place.kind === 'sandbox'
      ? ['sbx', sandboxExecArgs(place.sandboxName, command)]
      : ['devcontainer', buildExecArgs(place.repoRoot, command), dockerEnvironment(place.dockerContext)]
  try {
    await runIsolationProgram(program, args, { env, timeout: TIMEOUT_MS })
    return true
  } catch (error) {
    logger.warn(place.kind, 'end', `Could not end an agent inside its ${place.kind} — ${errorMessageOf(error)}`)
    return false
  }
}

/**
 * An agent's program inside a sandbox or container. It would go on with its turn when only the `sbx` or `devcontainer`
 * on the host is killed, and it would take the loss of its input for the user's refusal.
 */
export class IsolatedProcess extends SupervisedProcess {
  readonly #place: SandboxContext | ContainerContext
  readonly #sent = new Set<NodeJS.Signals>()

  constructor(place: SandboxContext | ContainerContext, { program, args, env }: HostCommand, cwd: string | undefined) {
    super(program, args, { cwd, env })
    this.#place = place
  }

  override kill(signal: NodeJS.Signals): boolean {
    // Another `exec` would start a sandbox that the user has stopped.
    if (this.hasEnded || this.#sent.has(signal)) return !this.hasEnded
    this.killed = true
    this.#sent.add(signal)
    void endInside(this.#place, signal === 'SIGKILL' ? 'KILL' : 'TERM').then(() => super.kill(signal))
    return true
  }
}
