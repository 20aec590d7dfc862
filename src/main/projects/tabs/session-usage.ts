import { join } from 'node:path'
import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import type { AgentRuntime } from '@shared/agent-sessions'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { findProject } from '../records/repository-record'
import type { TabRow } from '../records/tab-record'
import { ensureSessionRow } from './link-session'

/** Reads what the sessions of one agent program use. */
export interface SessionUsage {
  /** `records` is the folder where the agent writes, when that is not the usual one. */
  register(sessionId: string, directory: string, records?: string): void
  unregister(sessionId: string): void
}

export type UsageByRuntime = Partial<Record<AgentRuntime, SessionUsage>>

type SessionTab = Pick<TabRow, 'session_id' | 'runtime' | 'spawn_runtime'>

/** Where agents write their records inside the data directory of a sandbox. */
const SANDBOX_RECORDS: Partial<Record<AgentRuntime, string>> = { claude: 'claude-transcripts', opencode: 'opencode' }

/** From now on, what the tab's session uses is read from the agent's records. */
export function startRecording(connection: DatabaseConnection, usage: UsageByRuntime, tab: TabRow): void {
  const project = findProject(connection, tab.repository_window_id)
  if (!tab.session_id || !project) return
  const runtime = runtimeOf(tab)
  const folder = SANDBOX_RECORDS[runtime]
  const sandbox = project.runtime_target === RuntimeTarget.DOCKER_SANDBOX && project.sandbox_data_directory
  try {
    // OpenCode's sessions come with their first usage, or with an issue.
    if (runtime !== 'opencode') ensureSessionRow(connection, tab.id)
    const records = sandbox && folder ? join(sandbox, folder) : undefined
    usage[runtime]?.register(tab.session_id, project.directory_path, records)
  } catch (error) {
    // An agent must not stop because its costs cannot be counted.
    logger.warn('agent', 'usage', `The usage of session ${tab.session_id} is not recorded`, `${error}`)
  }
}

export function stopRecording(usage: UsageByRuntime, tab: SessionTab): void {
  if (!tab.session_id) return
  try {
    usage[runtimeOf(tab)]?.unregister(tab.session_id)
  } catch (error) {
    logger.warn('agent', 'usage', `The last usage of session ${tab.session_id} was not recorded`, `${error}`)
  }
}

function runtimeOf({ runtime, spawn_runtime }: SessionTab): AgentRuntime {
  const name = runtime || spawn_runtime
  return name === 'codex' || name === 'opencode' ? name : 'claude'
}
