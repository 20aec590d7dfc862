import type { SpawnOptions } from '@anthropic-ai/claude-agent-sdk/core'
import { logger } from '@main/core/logging/logger'
import { IsolatedProcess } from '../isolation/end-inside'
import { isolatedCommand } from '../isolation/isolated-command'
import type { Isolation } from '../isolation/isolation'
import { withoutSecret } from '../isolation/run-isolation-program'
import { createAgentMark, SupervisedProcess } from '../processes/supervisor'

const MAX_STDERR_LENGTH = 2000

/** Starts the process of Claude Code that its SDK asks for, on the host or inside the project's sandbox or container. */
export function spawnClaude({ command, args, cwd, env }: SpawnOptions, isolation: Isolation): SupervisedProcess {
  if (isolation.kind === 'host') {
    return logFailure('claude', new SupervisedProcess(command, args, { cwd, env, mark: createAgentMark() }))
  }

  const { token } = isolation.bridge
  const inside = isolatedCommand(isolation, ['claude', ...args])
  const text = `${inside.program} ${inside.args.join(' ')}`
  logger.info('session', 'sdk', withoutSecret(text, token), { sdkArguments: args.length })
  const child = new IsolatedProcess(isolation, { ...inside, env: { ...env, ...inside.env } }, cwd || undefined)
  return logFailure(`${inside.program} exec`, child, token)
}

function logFailure(name: string, child: SupervisedProcess, secret?: string): SupervisedProcess {
  let stderr = ''
  // Blanked before it is cut, which could leave a part of the secret.
  child.stderr.on('data', (text) => (stderr = withoutSecret(stderr + text, secret).slice(-MAX_STDERR_LENGTH)))
  child.on('exit', (code) => {
    if (code && stderr && !child.killed) logger.error('session', 'sdk', `${name} exited ${code} — stderr: ${stderr}`)
  })
  return child
}
