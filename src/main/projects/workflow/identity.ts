/*
 * Gathers facts about a tab, its project and its repository and renders them as a list of keys and
 * values for the agent's prompt. The tab and project come from the database; capability level,
 * work base and pull request host are then looked up side by side, and issue naming follows
 * because it depends on the host. A failed lookup drops its value or falls back to a default, so
 * it does not stop the prompt. A second segment is added when agent attribution is switched off.
 */
import { create } from '@bufbuild/protobuf'
import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { readSettings } from '@main/core/settings/settings-service'
import { issueLine, type Providers, readStoredAccounts } from '@main/integrations'
import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import { CheckReadinessRequestSchema, ReadinessService } from '@shared/schema/havrindel/v1/readiness_pb'
import { deriveCapabilityLevel, holdsGuardrails } from '../capability/capability-level'
import { findProject } from '../records/repository-record'
import { findTab, type TabRow } from '../records/tab-record'
import type { ResolveWorkBase } from '../remotes/work-base'

export interface IdentityNeeds {
  connection: DatabaseConnection
  providers: Pick<Providers, 'findPullRequestHost' | 'readIssueNaming'>
  resolveWorkBase: ResolveWorkBase
}

/** Prompt segments with the facts that an agent would otherwise look up with shell commands; none for an unknown tab. */
export async function describeIdentity(
  { registry, connection, providers, resolveWorkBase }: IdentityNeeds & { registry: ServiceRegistry },
  { tabId, directoryPath, issueId }: { tabId: string; directoryPath: string; issueId?: number },
): Promise<string[]> {
  const tab = findTab(connection, tabId)
  const project = tab && findProject(connection, tab.repository_window_id)
  if (!tab || !project) return []

  // These lookups use the project's main directory, whereas the guardrails below are looked for in
  // the directory that the caller passed, which may be a worktree.
  const place = { worktreePath: project.directory_path, tabId }
  // Each promise has its own catch, because a single rejection would otherwise reject the whole
  // Promise.all and lose the other two results.
  const [level, base, host] = await Promise.all([
    readCapabilityLevel(registry, project.directory_path, project.id).catch(() => undefined),
    resolveWorkBase(project.directory_path).catch(() => undefined),
    providers.findPullRequestHost(place).catch(() => 'local' as const),
  ])
  const naming = await providers.readIssueNaming(place, host).catch(() => undefined)
  const isAttributed = readSettings(connection).agentAttribution
  // Undefined means unknown and is filtered out below, while false and empty strings are kept. If
  // the work base cannot be resolved, BASE_BRANCH and BASE_REF disappear, but HAS_REMOTES is still
  // listed as false.
  const values = {
    ...nameAgent(tab, project.vcs_username ?? ''),
    ISSUE_ID: issueId,
    CAPABILITY_LEVEL: level,
    HAS_REMOTES: base?.isRemote ?? false,
    SCM_PROVIDER: host,
    PR_ISSUE_LINE: naming && issueLine(naming, '<issue number>'),
    BASE_BRANCH: base?.branch,
    BASE_REF: base?.ref,
    HAS_GUARDRAILS: holdsGuardrails(directoryPath, /\.yml$/),
    AGENT_ATTRIBUTION: isAttributed,
  }
  const lines = Object.entries(values).filter(([, value]) => value !== undefined)
  const block = `${IDENTITY_INTRODUCTION}${lines.map(([key, value]) => `- \`${key}\` = \`${value}\`\n`).join('')}`
  return isAttributed ? [block] : [block, NO_ATTRIBUTION]
}

/**
 * The trailing blank line separates this text from the list that is appended directly to it.
 */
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
function nameAgent({ type, worktree_path, base_branch, sort_order, role }: TabRow, human: string) {
  // Everything after the first slash is the agent: "anna/swift-otter" gives "swift-otter", and
  // "anna/fix/login" gives "fix/login". A branch without a slash, such as "main", leaves nothing,
  // so role and position are used: "flex-1" for no role and sort_order 0. AGENT_ID is the branch
  // if there is one; without it, human "anna" and that agent give "anna/flex-1".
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

/**
 * Lets errors through; the caller catches them and leaves the level out of the prompt.
 */
async function readCapabilityLevel(
  registry: ServiceRegistry,
  repoPath: string,
  projectId: string,
): Promise<string | undefined> {
  // The readiness service is called through the registry, and its result may be absent. Every tool
  // then counts as not installed.
  const [providers, { result }] = await Promise.all([
    readStoredAccounts(registry),
    callsOf(registry, ReadinessService).checkReadiness(create(CheckReadinessRequestSchema)),
  ])
  const { level } = await deriveCapabilityLevel(
    providers,
    { repoPath, projectId },
    {
      hasCodeAgent: !!(result?.claudeCode?.installed || result?.openCode?.installed),
      hasGit: !!result?.git?.installed,
      // Without these there would be no tab.
      hasLegalAgreement: true,
      hasRepositories: true,
    },
  )
  // The enum is numeric, so indexing it with a value gives the member's name, which is what the
  // prompt shows.
  return CapabilityLevel[level]
}
