import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { expect, it } from 'vitest'
import { registerOpenCodeRequests } from './opencode-requests'
import type { OpenCodeServerManager } from './opencode-server'

it('fails the provider listing when the server does not answer, instead of reporting no providers', async () => {
  const handlers = new Map<string, () => Promise<unknown>>()
  const client = { listProviders: () => Promise.reject(new Error('Timed out')) }
  registerOpenCodeRequests(
    { handle: handlers.set.bind(handlers) } as unknown as WindowEndpoint,
    { getClient: () => client, start: async () => client } as unknown as OpenCodeServerManager,
  )
  await expect(handlers.get('opencode.listProviders')?.()).rejects.toThrow('Timed out')
})
