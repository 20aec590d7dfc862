import { errorMessageOf } from '@shared/error-message'
import { TabType } from '@shared/schema/havrindel/v1/repository_window_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import type { AgentTab } from '@ui/project'
import { callsOf } from '@ui/shell'
import { log, useTabs, workingDirectoryOf } from '../tabs'

/** The system prompt of an agent in a terminal: its command's prompt, else just who and where it is. */
export async function resolvePtyPreflight(tab: AgentTab, commandName: string, issueId?: number): Promise<string> {
  const identity = buildIdentityPreflight(tab, useTabs.getState().vcsUsername, issueId)
  if (!commandName) return identity
  try {
    const request = { directoryPath: workingDirectoryOf(tab), commandName, tabId: tab.id, issueId }
    return (await callsOf(IvraDirectoryService).getIvraCommandPrompt(request)).prompt || identity
  } catch (error) {
    const message = `PTY prompt resolution failed for command=${commandName}, falling back to identity-only preflight`
    log('warn', 'session/launch', message, { error: errorMessageOf(error) })
    return identity
  }
}

export function buildIdentityPreflight(tab: AgentTab, vcsUsername: string, issueId?: number): string {
  const { id, baseBranch, role, sortOrder, type, worktreePath } = tab
  const agent = baseBranch.split('/').slice(1).join('/') || `${role || 'flex'}-${sortOrder + 1}`
  const fields = {
    TAB_ID: id,
    AGENT_ID: baseBranch || (vcsUsername ? `${vcsUsername}/${agent}` : agent),
    IS_WORKTREE: type === TabType.WORKTREE && worktreePath !== '',
    CURRENT_HUMAN: vcsUsername,
    CURRENT_AGENT: agent,
    AGENT_BRANCH: baseBranch,
    ...(issueId && { ISSUE_ID: issueId }),
  }
  return Object.entries(fields)
    .map(([name, value]) => `${name}=${value}`)
    .join(' ')
}
