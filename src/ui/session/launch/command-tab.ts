import { errorMessageOf } from '@shared/error-message'
import type { LaunchParams } from '@shared/launch-params'
import type { ShellType } from '@shared/schema/havrindel/v1/repository_window_pb'
import { type AgentTab, normalizeTab } from '@ui/project'
import { appendTab, log, storeTab, tabCalls, useTabs, workingDirectoryOf } from '../tabs'

/** The tab that runs the command, or why there is none, as a sentence for the user. */
export type LaunchOutcome = { tabId: string } | { reason: string }

/** Says what is wrong when agents could not reach Ivra's tools. `what` names the launch in the log. */
export async function checkAgentBridge(what: string): Promise<{ reason: string } | undefined> {
  const bridge = await WindowBridge.checkMcpBridge().catch(() => undefined)
  if (bridge?.ready) return undefined
  log('error', 'session/mcpBridge', `MCP bridge socket not found at ${bridge?.socketPath}. Cannot launch ${what}.`)
  return { reason: "Agents cannot reach Ivra's tools right now; try again, or restart Ivra." }
}

interface NewCommandTab {
  name: string
  shellType?: ShellType
  command: string
  /** Relative to `.ivra`. */
  commandPath?: string
  /** The task, which the main process stores before it makes the worktree. */
  launchParams: LaunchParams
}

/** Creates a tab with a worktree of its own and adds it to the list. */
export async function createCommandTab(wanted: NewCommandTab): Promise<AgentTab | { reason: string }> {
  const { name, shellType, command, commandPath } = wanted
  const launchParams = JSON.stringify(wanted.launchParams)
  const repositoryWindowId = useTabs.getState().projectId
  try {
    const created = await tabCalls.createTab({ repositoryWindowId, name, role: 'admin', shellType, launchParams })
    if (!created.tab) return { reason: 'The tab could not be created.' }
    const record = normalizeTab(created.tab)
    const workingDir = workingDirectoryOf(record)
    void storeTab(record.id, { command, workingDir })
    const tab = { ...record, command, workingDir, commandPath: commandPath && `.ivra/${commandPath}` }
    appendTab(tab)
    return tab
  } catch (error) {
    return { reason: `The tab could not be created: ${errorMessageOf(error)}` }
  }
}
