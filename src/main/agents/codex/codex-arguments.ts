import { readFile } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import type { RunReference } from '@shared/agent-sessions'
import type { CodexSettings } from '@shared/schema/havrindel/v1/settings_pb'
import { MCP_TOOL_TIMEOUT_MS } from '../prompts/prompts'
import { readTabMcpServers } from '../start/agent-environment'

type ConfigValue = string | number | boolean | string[] | Config
interface Config {
  [key: string]: ConfigValue
}

interface ThreadOptions {
  run: RunReference
  dataDir: string
  resourcesPath: string
  worktreePath: string
  model: string | undefined
  settings: Partial<CodexSettings> | undefined
  approvalPolicyOverride: string | undefined
}

/** The arguments of `codex` that all turns of a thread share. */
export async function composeCodexArguments(options: ThreadOptions): Promise<string[]> {
  const { worktreePath, model, settings = {} } = options
  const policy = options.approvalPolicyOverride || settings.approvalPolicy || 'never'
  const writableRoots = await resolveGitDirectories(worktreePath)
  const config: Config = {
    mcp_servers: buildMcpServers(options),
    // Current versions exit at the policy "untrusted".
    approval_policy: policy === 'untrusted' ? 'on-request' : policy,
    model_reasoning_effort: settings.reasoningEffort || 'medium',
    web_search: settings.webSearchMode || 'cached',
    sandbox_workspace_write: {
      network_access: settings.networkAccessEnabled ?? false,
      ...(writableRoots.length > 0 && { writable_roots: writableRoots }),
    },
  }
  return [
    ...['exec', '--experimental-json'],
    ...flatten(config).flatMap((override) => ['--config', override]),
    ...(model ? ['--model', model] : []),
    ...['--sandbox', settings.sandboxMode || 'workspace-write', '--cd', worktreePath],
  ]
}

function buildMcpServers({ resourcesPath, run, dataDir }: ThreadOptions): Config {
  const entries = readTabMcpServers(resourcesPath, run, dataDir).map(({ name, ...server }) => [
    name,
    {
      ...server,
      tool_timeout_sec: MCP_TOOL_TIMEOUT_MS / 1000,
      // Nobody can approve a call of a non-interactive Codex.
      default_tools_approval_mode: 'approve',
      // Otherwise a server that starts slowly is left out of the turn.
      required: true,
    },
  ])
  return Object.fromEntries(entries)
}

/** A commit in a linked worktree writes to its own git directory and to the main repository's. Codex needs both named. */
async function resolveGitDirectories(worktreePath: string): Promise<string[]> {
  // In a normal clone ".git" is a directory.
  const link = await readFile(join(worktreePath, '.git'), 'utf8').catch(() => '')
  const path = /^gitdir:\s+(.+?)\s*$/m.exec(link)?.[1]
  const own = path && resolve(worktreePath, path)
  return own && basename(dirname(own)) === 'worktrees' ? [own, dirname(dirname(own))] : []
}

/** Dotted keys with TOML values. For these types JSON is valid TOML. */
function flatten(config: Config, prefix = ''): string[] {
  return Object.entries(config).flatMap(([key, value]) =>
    typeof value === 'object' && !Array.isArray(value)
      ? flatten(value, `${prefix}${key}.`)
      : `${prefix}${key}=${JSON.stringify(value)}`,
  )
}
