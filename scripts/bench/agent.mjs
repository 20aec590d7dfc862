import { execFileSync, spawn } from 'node:child_process'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { at } from '../setup.mjs'
import { end } from './program.mjs'

/** Adds a small project, and does something with an agent of it that calls Ivra's tools through its MCP server. */
export async function withAgent({ start, call }, folder, use) {
  const directoryPath = join(folder, 'project')
  const git = (...args) => execFileSync('git', ['-C', directoryPath, ...args])
  execFileSync('git', ['init', '--quiet', '--initial-branch=main', directoryPath])
  git('-c', 'user.name=Test', '-c', 'user.email=test@example.com', 'commit', '--quiet', '--allow-empty', '-m', 'Begin')

  const { createRepository, createTab } = RepositoryWindowService.method
  const { syncIvraDirectory } = IvraDirectoryService.method
  const { repository } = await call(createRepository, { directoryPath, vcsUsername: 'Test' })
  await call(syncIvraDirectory, { directoryPath })
  // In a worker's tab, sessions for queued issues would start and end, and Ivra refuses calls of a session that has ended.
  const { tab } = await call(createTab, { repositoryWindowId: repository.id, name: 'Agent', role: 'reviewer' })

  const agent = spawn(process.execPath, [at('resources/mcp-server.mjs')], {
    env: { HAVRINDEL_SOCKET: await start.evaluate(() => WindowBridge.getMcpSocketPath()), TAB_ID: tab.id },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const answers = createInterface(agent.stdout)[Symbol.asyncIterator]()
  /** The answer, and how many bytes came for it. */
  async function callTool(name, args) {
    const request = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: args } }
    agent.stdin.write(`${JSON.stringify(request)}\n`)
    const { value: line } = await answers.next()
    const { content, isError } = JSON.parse(line).result
    if (isError) throw new Error(content[0].text)
    return { answer: JSON.parse(content[0].text), bytes: line.length }
  }
  try {
    return await use({ projectId: repository.id, tabId: tab.id, worktreePath: tab.worktreePath, callTool })
  } finally {
    await end(agent)
  }
}
