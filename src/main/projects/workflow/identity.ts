import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { create } from '@bufbuild/protobuf'
import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { git } from '@main/core/git/git'
import { type ConfiguredHosts, parseRemote, readStoredAccounts } from '@main/integrations'
import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import { CheckReadinessRequestSchema, ReadinessService } from '@shared/schema/havrindel/v1/readiness_pb'
import { deriveCapabilityLevel } from '../capability/capability-level'

interface TabIdentity {
  type: string
  worktree_path: string | null
  base_branch: string | null
  sort_order: number
  role: string | null
  directory_path: string
  vcs_username: string | null
}

/** What an agent would otherwise find out with shell commands, as parts of its prompt; none for an unknown tab. */
export async function describeIdentity(
  { registry, connection }: { registry: ServiceRegistry; connection: DatabaseConnection },
  { tabId, directoryPath, issueId }: { tabId: string; directoryPath: string; issueId?: number },
): Promise<string[]> {
  const tab = connection.queryOne<TabIdentity>(
    `SELECT tab.type, tab.worktree_path, tab.base_branch, tab.sort_order, role.name AS role,
            project.directory_path, project.vcs_username
     FROM repository_window_tab AS tab
     LEFT JOIN repository_window_tab_role AS role ON role.id = tab.repository_window_tab_role_id
     JOIN repositories AS project ON project.id = tab.repository_window_id
     WHERE tab.id = ?`,
    tabId,
  )
  if (!tab) return []

  const { level, hosts } = await readCapability(registry, tab.directory_path).catch(() => NO_CAPABILITY)
  const isAttributed = readAttribution(connection)
  const values = {
    ...nameAgent(tab),
    ISSUE_ID: issueId,
    CAPABILITY_LEVEL: level,
    ...(await readRemotes(directoryPath, hosts)),
    HAS_GUARDRAILS: hasGuardrails(directoryPath),
    AGENT_ATTRIBUTION: isAttributed,
  }
  const lines = Object.entries(values).filter(([, value]) => value !== undefined)
  const block = `${IDENTITY_INTRODUCTION}${lines.map(([key, value]) => `- \`${key}\` = \`${value}\`\n`).join('')}`
  return isAttributed ? [block] : [block, NO_ATTRIBUTION]
}

const IDENTITY_INTRODUCTION = `### Pre-resolved Identity

The following values were resolved by the application at prompt assembly time.
Do NOT run shell commands to re-derive them — use these values directly.

`

const NO_ATTRIBUTION = `## Agent Attribution Override

The AGENT_ATTRIBUTION setting is disabled for this project. You MUST comply with the following rules — they override any conflicting instructions in command files or references:

1. **Issue comments**: Do NOT include \`**Agent: ...**\` headers or any agent identification lines at the start of comments. Begin comments directly with the content (e.g., \`## Handoff: ...\`).
2. **PR bodies**: Do NOT include \`---\\nAgent: ...\` footers at the end of PR descriptions.
3. **Commit messages**: Do NOT include \`Co-Authored-By:\` lines in commit messages.

These identity markers must be completely omitted, not replaced with alternatives. All other content (handoff structure, acceptance criteria, etc.) remains unchanged.`

/** An agent's branch is named after its human and itself: "anna/swift-otter". */
function nameAgent({ type, worktree_path, base_branch, sort_order, role, vcs_username }: TabIdentity) {
  const human = vcs_username ?? ''
  const branch = base_branch ?? ''
  const agent = branch.split('/').slice(1).join('/') || `${role ?? 'flex'}-${sort_order + 1}`
  return {
    IS_WORKTREE: type === 'WORKTREE' && !!worktree_path,
    CURRENT_HUMAN: human,
    CURRENT_AGENT: agent,
    AGENT_ID: branch || (human ? `${human}/${agent}` : agent),
    AGENT_BRANCH: branch,
  }
}

const NO_CAPABILITY: { level?: string; hosts: ConfiguredHosts } = { hosts: {} }

async function readCapability(registry: ServiceRegistry, project: string): Promise<typeof NO_CAPABILITY> {
  const [providers, { result }] = await Promise.all([
    readStoredAccounts(registry),
    callsOf(registry, ReadinessService).checkReadiness(create(CheckReadinessRequestSchema)),
  ])
  const { level } = await deriveCapabilityLevel(providers, project, {
    hasCodeAgent: !!(result?.claudeCode?.installed || result?.openCode?.installed),
    hasGit: !!result?.git?.installed,
    // Without these there would be no tab.
    hasLegalAgreement: true,
    hasRepositories: true,
  })
  return {
    level: CapabilityLevel[level],
    hosts: { github: providers.github?.baseUrl, gitlab: providers.gitlab?.baseUrl },
  }
}

async function readRemotes(directory: string, hosts: ConfiguredHosts) {
  const read = (...args: string[]) =>
    git(directory, ['remote', ...args]).then(
      ({ stdout }) => stdout.trim(),
      () => '',
    )
  const [remotes, origin] = await Promise.all([read(), read('get-url', 'origin')])
  return { HAS_REMOTES: remotes !== '', SCM_PROVIDER: parseRemote(origin, hosts)?.provider ?? 'local' }
}

function hasGuardrails(directory: string): boolean {
  try {
    return readdirSync(join(directory, '.ivra', 'guardrails')).some((name) => name.endsWith('.yml'))
  } catch {
    return false
  }
}

/** Whether agents sign what they write. */
function readAttribution(connection: DatabaseConnection): boolean {
  try {
    const settings = connection.queryOne<{ agent_attribution: number }>(
      'SELECT agent_attribution FROM settings LIMIT 1',
    )
    return settings?.agent_attribution !== 0
  } catch {
    return true
  }
}
