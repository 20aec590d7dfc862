import type { AgentRuntime } from '../agent-sessions'
import { ShellType } from '../schema/havrindel/v1/repository_window_pb'
import { getModelRegistry } from './model-registry'

// A model choice is stored as the JSON text of a `ModelPreference`; the empty text means no choice.

interface ModelPreference {
  provider: string
  model: string
}

const ROLE_MODEL_KEYS = { worker: 'workerModel', reviewer: 'reviewerModel', human_review: 'humanReviewModel' } as const

export type ModelSettings = Partial<
  Record<'preferredModel' | (typeof ROLE_MODEL_KEYS)[keyof typeof ROLE_MODEL_KEYS], string>
>

export function serializeModelPreference(provider: string, model: string): string {
  return JSON.stringify({ provider, model })
}

export function parseModelPreference(choice: string | undefined): ModelPreference | undefined {
  try {
    const { provider, model } = JSON.parse(choice || '{}')
    const isValid = provider && model && typeof provider === 'string' && typeof model === 'string'
    return isValid ? { provider, model } : undefined
  } catch {
    return undefined
  }
}

/** Drops the extra key that marks an option of the Favorites group. */
export function normalizeModelChoice<Choice extends string | undefined>(choice: Choice): Choice | string {
  const preference = parseModelPreference(choice)
  return preference ? serializeModelPreference(preference.provider, preference.model) : choice
}

export function extractModelId(choice: string | undefined): string | undefined {
  return parseModelPreference(choice)?.model
}

/** Anthropic's models run on Claude Code, all others on OpenCode. */
export function resolveRuntime(choice: string | undefined): 'claude' | 'opencode' {
  const provider = parseModelPreference(choice)?.provider.toLowerCase() ?? 'anthropic'
  return provider === 'anthropic' ? 'claude' : 'opencode'
}

/** The role's own model choice; undefined when the user has made none, or the role has no setting. */
export function resolveRoleModel(role: string | undefined, settings?: ModelSettings | null): string | undefined {
  if (!role || !Object.hasOwn(ROLE_MODEL_KEYS, role)) return undefined
  return settings?.[ROLE_MODEL_KEYS[role as keyof typeof ROLE_MODEL_KEYS]] || undefined
}

/** The role's own model choice, else the general one. */
export function resolveEffectiveModel(role: string | undefined, settings?: ModelSettings | null): string | undefined {
  return resolveRoleModel(role, settings) ?? (settings?.preferredModel || undefined)
}

/** Of tabs whose agent runs without a terminal. */
export const SHELL_TYPES: Record<AgentRuntime, ShellType> = {
  claude: ShellType.CLAUDE_SDK,
  opencode: ShellType.OPENCODE,
  codex: ShellType.CODEX,
}

/** `engine` is the setting `anthropicEngine`. */
export function resolveShellType(choice: string | undefined, engine = 'sdk'): ShellType {
  const runtime = resolveRuntime(choice)
  if (runtime !== 'claude') return SHELL_TYPES[runtime]
  if (engine === 'cli_chat') return ShellType.CLAUDE_HEADLESS_PTY
  return engine === 'cli_terminal' ? ShellType.CLAUDE : ShellType.CLAUDE_SDK
}

/** The id itself for a model that is not built in. */
export function friendlyModelName(modelId: string | undefined): string | undefined {
  return builtInModelName(modelId) ?? (modelId || undefined)
}

export function builtInModelName(modelId: string | undefined): string | undefined {
  return getModelRegistry().find(({ id }) => id === modelId)?.friendlyName
}

/** The short name of the chosen model. */
export function agentModelLabel(choice: string | undefined): string | undefined {
  return friendlyModelName(extractModelId(choice))
}

/** The agent's name in its chat: "Claude", or the name of another provider's model. */
export function modelProviderLabel(choice: string | undefined): string {
  return (resolveRuntime(choice) !== 'claude' && agentModelLabel(choice)) || 'Claude'
}
