import { executeMcpTool } from '@shared/agent-tools/execute-tool'
import { ofTab } from '@shared/agent-tools/mcp-messages'
import { onTestFinished } from 'vitest'
import { IvraConnection } from '../../src/programs/ivra-connection'
import { startBridge } from './bridge'
import { createTrackedProject } from './tracked-project'

/** A project whose tabs call Ivra's tools as agents do, through the bridge's socket. */
export async function createProjectWithTools() {
  const [project, bridge] = await Promise.all([createTrackedProject(), startBridge()])
  bridge.setRequestHandler(project.handleRequest)
  const connection = new IvraConnection(bridge.socketPath)
  await connection.open()
  onTestFinished(() => connection.close())

  async function openTab(name: string, role: string, issueNumber?: number) {
    const { id, worktreePath = '', baseBranch } = await project.createTab(name, role)
    if (issueNumber) await project.calls.updateTab({ tabId: id, dispatchedIssueNumber: `${issueNumber}` })
    const context = { callBridge: connection.call.bind(connection), connected: true, tabId: id }
    return {
      ...{ id, worktreePath, baseBranch },
      git: (...args: string[]) => project.repository.git('-C', worktreePath, ...args),
      /** Gives the tool's answer, or `{ error }`. */
      async call(tool: string, args: object = {}) {
        const { content, isError } = await executeMcpTool(tool, ofTab(args, id), context)
        const text = content[0]?.type === 'text' ? content[0].text : ''
        return isError ? { error: text } : JSON.parse(text)
      },
    }
  }
  return { ...project, openTab }
}
