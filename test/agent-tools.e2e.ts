import { join } from 'node:path'
import { syncIvraDirectory } from '@main/projects/workflow'
import { agentTools } from '@shared/agent-tools/tool-table'
import { beforeAll, expect, it } from 'vitest'
import { buildMcpServer } from './builders/agents'
import { freePort, startBridge } from './builders/bridge'
import { agentEnvironment, findClaudeCode, runClaudeCode } from './builders/claude-code'
import { startModelServer } from './builders/model-server'
import { createRepository } from './builders/repository'

beforeAll(async () => void (await findClaudeCode()), 600_000)

it("gives Claude Code Ivra's tools, on this machine and in a sandbox", async () => {
  const { path } = await createRepository()
  await syncIvraDirectory({ directoryPath: path, resourcesPath: join(import.meta.dirname, '../resources') })
  const { bridge, socketPath, setRequestHandler, setLogHandler } = await startBridge()
  const port = await freePort()
  await bridge.startHttp({ port, token: 'secret' })
  setRequestHandler(async (method, params) => ({ method, params }))
  const listed: string[][] = []
  setLogHandler(({ content }) => {
    const { result } = content as { result?: { tools?: { name: string }[] } }
    if (result?.tools) listed.push(result.tools.map(({ name }) => name))
  })
  const model = await startModelServer(function* () {
    return yield { tool: 'mcp__havrindel__get_issue', input: { issue_number: 7 } }
  })

  const onThisMachine = { HAVRINDEL_MCP_SERVER: await buildMcpServer(), HAVRINDEL_SOCKET: socketPath, TAB_ID: 't1' }
  const inSandbox = {
    HAVRINDEL_MCP_SERVER: '.ivra/scripts/mcp-bridge-shim',
    IVRA_BRIDGE_URL: `http://127.0.0.1:${port}`,
    IVRA_BRIDGE_TOKEN: 'secret',
    IVRA_TAB_ID: 't1',
  }
  for (const place of [onThisMachine, inSandbox]) {
    const answer = await runClaudeCode(path, { ...agentEnvironment(model.url), ...place })
    const params = { issue_number: 7, tab_id: 't1', tabId: 't1' }
    expect(JSON.parse(answer)).toEqual({ method: 'getIssue', params })
  }
  expect(listed).toEqual([agentTools.flatMap(({ name, internal }) => (internal ? [] : name))])
  expect(listed[0]).toHaveLength(55)
})
