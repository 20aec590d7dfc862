import { fileURLToPath } from 'node:url'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { build } from 'vite'
import { onTestFinished } from 'vitest'
import { temporaryFolder } from './temporary-folder'

const at = (path: string) => fileURLToPath(new URL(`../../${path}`, import.meta.url))

export const bridgeShim = at('resources/ivra/scripts/mcp-bridge-shim.mjs')

/** Builds the MCP server of agents on this machine from its current sources, and gives the file. */
export async function buildMcpServer(): Promise<string> {
  const outDir = temporaryFolder()
  await build({ configFile: at('vite.programs.config.ts'), logLevel: 'error', build: { outDir } })
  return `${outDir}/mcp-server.mjs`
}

/** Starts an MCP server program as an agent does, and ends it with the test. */
export async function connectToMcpServer(program: string, env: Record<string, string>): Promise<Client> {
  const client = new Client({ name: 'test', version: '1' })
  onTestFinished(() => client.close())
  await client.connect(new StdioClientTransport({ command: process.execPath, args: [program], env }))
  return client
}
