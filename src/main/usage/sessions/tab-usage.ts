import { join } from 'node:path'
import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import { findProject, findTab, resolveTabCwd, type TabUsage } from '@main/projects'
import type { AgentRuntime } from '@shared/agent-sessions'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import type { Ingestions } from '../ingestion'
import { RUNTIME_TABLES } from '../runtime-tables'
import { linkCreatedIssue, linkDispatchedIssue } from './issue-links'
import { ensureSessionRow, runtimeOf } from './session-rows'

/** The folders of agents' records inside the data directory of a sandbox. */
const SANDBOX_RECORDS: Partial<Record<AgentRuntime, string>> = { claude: 'claude-transcripts', opencode: 'opencode' }

/** Keeps the usage records in step with the tabs. */
export function createTabUsage(connection: DatabaseConnection, ingestions: Ingestions): TabUsage {
  return {
    startRecording(tab) {
      const project = findProject(connection, tab.repository_window_id)
      if (!tab.session_id || !project) return
      const runtime = runtimeOf(tab)
      const folder = SANDBOX_RECORDS[runtime]
      const sandbox = project.runtime_target === RuntimeTarget.DOCKER_SANDBOX && project.sandbox_data_directory
      try {
        ensureSessionRow(connection, tab.id)
        const records = sandbox && folder ? join(sandbox, folder) : undefined
        ingestions[runtime]?.register(tab.session_id, resolveTabCwd(connection, tab.id), records)
      } catch (error) {
        // An agent must not stop because its costs cannot be counted.
        logger.warn('agent', 'usage', `The usage of session ${tab.session_id} is not recorded`, `${error}`)
      }
    },

    stopRecording(tab) {
      if (!tab.session_id) return
      try {
        ingestions[runtimeOf(tab)]?.unregister(tab.session_id)
      } catch (error) {
        logger.warn('agent', 'usage', `The last usage of session ${tab.session_id} was not recorded`, `${error}`)
      }
    },

    linkDispatchedIssue: (tabId) => linkDispatchedIssue(connection, tabId),
    linkCreatedIssue: (tabId, issueNumber) => linkCreatedIssue(connection, tabId, issueNumber),

    updateLinks(tabId) {
      const tab = findTab(connection, tabId)
      if (!tab) return
      connection.run(
        `UPDATE ivra_issue_claude_session SET worktree_path = coalesce(?, worktree_path), command = coalesce(?, command)
         WHERE session_id = ? AND repository_window_id = ?`,
        ...[tab.worktree_path, tab.command, tab.session_id, tab.repository_window_id],
      )
    },

    renameSession(tab, name) {
      const { sessions, id } = RUNTIME_TABLES[runtimeOf(tab)]
      connection.run(
        `UPDATE ${sessions} SET tab_title = ?, updated_at = datetime('now')
         WHERE repository_window_tab_id = ? AND ${id} = ?`,
        ...[name, tab.id, tab.session_id],
      )
    },
  }
}
