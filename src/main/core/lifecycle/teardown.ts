/**
 * The services that run until the process exits, in the order in which they stop: usage ingestion before the agents
 * that it records, and the agents before the bridge that they call.
 */
export const TEARDOWN_ORDER = [
  'claude-ingestion',
  'codex-ingestion',
  'opencode-ingestion',
  'metrics-push',
  'agents-and-terminals',
  'opencode-server',
  'dev-containers',
  'sandboxes',
  'bridge',
  'git-watchers',
] as const

type TeardownStep = (typeof TEARDOWN_ORDER)[number]

export class Teardown {
  readonly #stops = new Map<TeardownStep, () => void | Promise<void>>()
  readonly #onFailure: (step: TeardownStep, error: unknown) => void

  constructor(onFailure: (step: TeardownStep, error: unknown) => void) {
    this.#onFailure = onFailure
  }

  /** `stop` is awaited, so what it promises is done before the process ends. */
  set(step: TeardownStep, stop: () => void | Promise<void>): void {
    this.#stops.set(step, stop)
  }

  async run(): Promise<void> {
    for (const step of TEARDOWN_ORDER) {
      const stop = this.#stops.get(step)
      this.#stops.delete(step)
      try {
        await stop?.()
      } catch (error) {
        this.#onFailure(step, error)
      }
    }
  }
}
