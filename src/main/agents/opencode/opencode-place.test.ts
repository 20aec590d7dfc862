import { expect, it } from 'vitest'
import type { SessionStart } from '../start/session-start'
import { resolveOpenCodePlace } from './opencode-place'
import { OpenCodeServerManager } from './opencode-server'

async function serverNamesOf(tabId: string, directory: string): Promise<string[]> {
  const bridge = { url: 'http://host.docker.internal:1', token: 'secret' }
  const openCodeServer = { start: async () => {} }
  const isolation = { kind: 'sandbox', tabId, repoRoot: '/shop', directory, bridge, openCodeServer }
  const place = await resolveOpenCodePlace(
    { isolation } as unknown as SessionStart,
    new OpenCodeServerManager({ restartDelayMs: 10 }),
  )
  return Object.keys(place.mcpServers)
}

it("gives tabs that share a sandbox's root clone MCP servers of their own", async () => {
  expect(await serverNamesOf('ada', '/shop')).toEqual(['havrindel_tab_ada'])
  expect(await serverNamesOf('bob', '/shop')).toEqual(['havrindel_tab_bob'])
  expect(await serverNamesOf('cy', '/tmp/ivra-worktrees/cy')).toEqual(['havrindel'])
})
