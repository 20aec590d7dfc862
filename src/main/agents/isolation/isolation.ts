import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'

/** Where an agent runs. */
export type Isolation = { kind: 'host' }

/** The project's sandbox or container is not ready. Its agents never run on the host instead. */
export class IsolationError extends Error {
  override readonly name = 'IsolationError'
  readonly code: 'SANDBOX_PREFLIGHT_FAILED' | 'CONTAINER_PREFLIGHT_FAILED'

  constructor(code: IsolationError['code'], message: string) {
    super(message)
    this.code = code
  }
}

/** Prepares the place in which a project with this target runs its agents; throws an `IsolationError` when it cannot. */
export async function resolveIsolation(target: RuntimeTarget | undefined): Promise<Isolation> {
  switch (target) {
    case RuntimeTarget.DOCKER_SANDBOX:
      throw new IsolationError('SANDBOX_PREFLIGHT_FAILED', unsupported('a Docker sandbox'))
    case RuntimeTarget.DEVCONTAINER_LOCAL:
    case RuntimeTarget.DEVCONTAINER_REMOTE:
      throw new IsolationError('CONTAINER_PREFLIGHT_FAILED', unsupported('a dev container'))
    default:
      return { kind: 'host' }
  }
}

const unsupported = (place: string) =>
  `This project is set to run its agents in ${place}, which this version of Ivra cannot do. No agent was started.`
