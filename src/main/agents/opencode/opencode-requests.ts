import { logger } from '@main/core/logging/logger'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { OpenCodeProvider, OpenCodeProviders } from '@shared/agent-sessions'
import { findOnPath } from '../programs/find-program'
import type { OpenCodeServerManager } from './opencode-server'

const NO_PROVIDERS: OpenCodeProviders = { all: [], connected: [] }

/** Answers what the settings ask about OpenCode. */
export function registerOpenCodeRequests(endpoint: WindowEndpoint, server: OpenCodeServerManager): void {
  const isInstalled = async () => (await findOnPath('opencode', process)) !== undefined

  endpoint.handle('opencode.serverStatus', async () => {
    const running = server.getClient() !== undefined
    return { running, serverCount: running ? 1 : 0, installed: await isInstalled() }
  })

  endpoint.handle('opencode.listProviders', async () => {
    if (!server.getClient()) {
      // Every model menu asks, and having no OpenCode is no error.
      if (!(await isInstalled())) return NO_PROVIDERS
      logger.debug('opencode', 'providers', 'Starting server for provider listing')
    }
    // An empty answer would drop the providers that the settings window already shows.
    const failed = (message: string) => (error: unknown) => {
      logger.error('opencode', 'providers', message, error)
      throw error
    }
    const client = await server.start().catch(failed('Failed to start server for provider listing'))
    const { all = [], connected = [] } = (await client.listProviders().catch(failed('provider.list() error'))) ?? {}
    return { all: all.map(namesOnly), connected }
  })
}

/** The server's records also hold the providers' API keys, which must not reach a page. */
function namesOnly({ id, name, models }: OpenCodeProvider): OpenCodeProvider {
  const named = Object.entries(models ?? {}).map(([key, model]) => [key, { id: model.id, name: model.name }])
  return { id, name, models: Object.fromEntries(named) }
}
