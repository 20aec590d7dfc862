import { callsOf } from '@main/core/calls/service-registry'
import { getDefaultSessionsRoot } from '@main/core/environment/codex-paths'
import { logger } from '@main/core/logging/logger'
import { applySettings } from '@main/core/settings/apply-settings'
import {
  CodexCostIngestionService,
  createTabUsage,
  defaultOpenCodeDir,
  type Ingestions,
  type OnIngested,
  OpenCodeCostIngestionService,
  OtlpMetricsService,
  registerClaudeCostService,
  reingestSession,
  SessionIngestionService,
  testOtlpConnection,
} from '@main/usage'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { type Settings, SettingsService } from '@shared/schema/havrindel/v1/settings_pb'
import type { Core } from './wire-core'

export type Usage = ReturnType<typeof wireUsage>

/** Reading long transcripts must not slow the start-up down. */
const CATCH_UP_DELAY_MS = 30_000

/** The ingestion of what agents use, the reports about it, and the metrics push. */
export function wireUsage(core: Core) {
  const { registry, connection, endpoint, teardown } = core

  const onIngested: OnIngested = (maxLastRequestEndAt) =>
    core.broadcastIvraEvent('', 'ivra.v1.sessionIngested', { maxLastRequestEndAt })
  const claude = new SessionIngestionService(connection, onIngested)
  teardown.set('claude-ingestion', () => claude.disposeAll())
  const codex = new CodexCostIngestionService(connection, onIngested, getDefaultSessionsRoot())
  teardown.set('codex-ingestion', () => codex.stop())
  const opencode = new OpenCodeCostIngestionService(connection, onIngested, defaultOpenCodeDir())
  teardown.set('opencode-ingestion', () => opencode.stop())
  const ingestions: Required<Ingestions> = { claude, codex, opencode }

  endpoint.on('setSessionTail', (_window, sessionId, tailing) => claude.setTailing(sessionId, tailing))
  endpoint.on('reingestSession', (_window, sessionId) => void reingestSession(connection, ingestions, sessionId))
  registerClaudeCostService(registry, connection)

  const metrics = new OtlpMetricsService(connection)
  teardown.set('metrics-push', () => metrics.stop())
  const readSettings = async () => (await callsOf(registry, SettingsService).getSettings()).settings
  const applyMetricsSettings = (settings: Settings) =>
    applySettings(settings, { updateMetrics: (changes) => metrics.updateConfig(changes) })
  core.onSettingsUpdated(applyMetricsSettings)

  async function reloadAuthHeader(): Promise<void> {
    try {
      const { credentials } = await callsOf(registry, CredentialService).getCredentials()
      metrics.updateConfig({ authHeader: credentials?.otlpAuthHeader ?? '' })
    } catch (error) {
      logger.error('otlp', 'start', 'The authorization header could not be read', error)
    }
  }

  return {
    tabUsage: createTabUsage(connection, ingestions),
    finishOpenCodeUsage: (sessionId: string) => opencode.unregister(sessionId),
    recordClaudeAccount: claude.recordAccount.bind(claude),
    hasUsedClaude: () => connection.queryOne('SELECT 1 FROM claude_session LIMIT 1') !== undefined,
    ingestClaudeTranscript: claude.ingestTranscript.bind(claude),
    reloadAuthHeader,
    testOtlp: async (authHeader: string) =>
      testOtlpConnection({ endpoint: (await readSettings())?.otlpEndpoint ?? '', authHeader }),
    /** Once the database is open. */
    async start() {
      setTimeout(() => connection.isOpen() && void claude.catchUp(), CATCH_UP_DELAY_MS).unref()
      void codex.start()
      // Not awaited: the key store may have to ask the user first.
      void reloadAuthHeader()
      const settings = await readSettings()
      if (settings) applyMetricsSettings(settings)
    },
  }
}
