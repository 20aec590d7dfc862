import { readProjectFile } from '@main/core/files/project-file'
import { LOCAL_SETTINGS } from '@main/projects/workflow'
import { readLocalAllowRules } from '../isolation/local-allow-rules'
import { readShippedMcpConfig } from '../start/agent-environment'
import { readProjectInstructions } from '../start/project-instructions'

interface RestrictedPlace {
  worktreePath: string
  projectDirectory: string
  resourcesPath: string
}

/**
 * How Claude Code works in a project whose programs the user has not allowed. It reads none of the project's own settings
 * then, so it is given what is safe in them, and Ivra's tools.
 */
export async function composeRestrictedStart({ worktreePath, projectDirectory, resourcesPath }: RestrictedPlace) {
  const files = [
    ...['.claude/settings.json', LOCAL_SETTINGS].map((file) => readPermissions(worktreePath, file)),
    readPermissions(projectDirectory, LOCAL_SETTINGS),
  ]
  const rulesOf = (kind: 'deny' | 'ask') => [...new Set(files.flatMap((permissions) => stringsOf(permissions?.[kind])))]
  return {
    settingSources: ['user' as const],
    permissions: { deny: rulesOf('deny'), ask: rulesOf('ask') },
    allowedTools: await readLocalAllowRules([projectDirectory, worktreePath]),
    // Claude Code fills in the variables, which differ in a sandbox.
    mcpServers: readShippedMcpConfig(resourcesPath, {}) ?? {},
    instructions: readProjectInstructions(worktreePath, 'claude'),
  }
}

/** The same as arguments of `claude`, but for the instructions: they share an option with the role's prompt. */
export function restrictedArguments(start: Awaited<ReturnType<typeof composeRestrictedStart>>): string[] {
  const { settingSources, permissions, allowedTools, mcpServers } = start
  return [
    ...['--setting-sources', settingSources.join(',')],
    ...['--settings', JSON.stringify({ permissions })],
    ...['--mcp-config', JSON.stringify({ mcpServers })],
    ...(allowedTools.length > 0 ? ['--allowedTools', allowedTools.join(',')] : []),
  ]
}

function readPermissions(directory: string, file: string): Record<string, unknown> | undefined {
  try {
    return JSON.parse(readProjectFile(directory, file) ?? '{}').permissions
  } catch {
    return undefined
  }
}

const stringsOf = (list: unknown) => (Array.isArray(list) ? list.filter((rule) => typeof rule === 'string') : [])
