import { setImmediate } from 'node:timers/promises'
import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import type { MetricsSettings } from '@main/core/settings/apply-settings'
import { buildPricingMultipliers, computeCostCents, getModelRegistry } from '@shared/models'
import { sumTokens } from '@shared/token-counts'
import { type Collector, exportMetrics, MAX_EXPORT_TIMEOUT_MS, withoutSecrets } from './collector'
import { buildOtlpBody, type PricedRow } from './otlp-body'
import { querySessions } from './session-usage-rows'

type OtlpPushConfig = MetricsSettings & Collector

interface RunningPush {
  collector: Collector
  startedAt: number
  timer: NodeJS.Timeout
}

/** Quitting waits for the last export, so a slow collector gets little time. */
const LAST_EXPORT_TIMEOUT_MS = 2000

/** Pushes the usage of the last week to an OTLP collector for as long as an endpoint is set. */
export class OtlpMetricsService {
  readonly #connection: DatabaseConnection
  #config: OtlpPushConfig = {
    endpoint: '',
    authHeader: '',
    username: '',
    pushIntervalSeconds: 15,
    modelRegistry: '',
    savingsMultiplier: 1,
  }
  #push: RunningPush | undefined

  constructor(connection: DatabaseConnection) {
    this.#connection = connection
  }

  /** Starts, restarts or stops the push as needed. A new interval applies from the next start. */
  updateConfig(changes: Partial<OtlpPushConfig>): void {
    this.#config = { ...this.#config, ...changes }
    const { endpoint, authHeader } = this.#config
    const running = this.#push?.collector
    if (running?.endpoint === endpoint && running.authHeader === authHeader) return
    void this.stop()
    if (endpoint) this.#start({ endpoint, authHeader })
  }

  /** Makes one last export. */
  async stop(): Promise<void> {
    const push = this.#push
    if (!push) return
    this.#push = undefined
    clearInterval(push.timer)
    await this.#export(push, LAST_EXPORT_TIMEOUT_MS)
  }

  #start(collector: Collector): void {
    const intervalMs = this.#config.pushIntervalSeconds * 1000
    const timer = setInterval(() => this.#export(push, Math.min(intervalMs, MAX_EXPORT_TIMEOUT_MS)), intervalMs)
    const push = { collector, startedAt: Date.now(), timer }
    this.#push = push
    logger.info('otlp', 'start', `OTLP metrics push started to ${withoutSecrets(collector.endpoint, collector)}`)
  }

  async #export({ collector, startedAt }: RunningPush, timeoutMs: number): Promise<void> {
    const { username, modelRegistry, savingsMultiplier = 1 } = this.#config
    try {
      const pricing = buildPricingMultipliers(getModelRegistry(modelRegistry))
      const rows: PricedRow[] = []
      for (const batch of querySessions(this.#connection)) {
        for (const row of batch) {
          const costUsd = computeCostCents(row, row.model, pricing, savingsMultiplier) / 100
          const previous = rows.at(-1)
          if (previous?.sessionId === row.sessionId && previous.model === row.model) {
            // A collector keeps only one of several points with the same labels.
            Object.assign(previous, sumTokens([previous, row]))
            previous.costUsd += costUsd
            previous.requestCount += row.requestCount
          } else rows.push(Object.assign(row, { costUsd }))
        }
        await setImmediate()
      }
      if (rows.length === 0) return
      logger.debug('otlp', 'collect', `Observed metrics for ${rows.length} sessions`)
      await exportMetrics(collector, await buildOtlpBody(rows, username, startedAt), timeoutMs)
    } catch (error) {
      logger.error('otlp', 'collect', `Failed to collect metrics: ${error}`)
    }
  }
}
