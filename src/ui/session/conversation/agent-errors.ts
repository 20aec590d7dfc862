import type { IvraSeverity, MessageSource } from './chat-message'

type AgentErrorKind = 'context_exceeded' | 'rate_limit' | 'billing' | 'auth' | 'transient' | 'generic'

interface AgentErrorClassification {
  kind: AgentErrorKind
  userMessage: string
  source: MessageSource
  severity: IvraSeverity
}

/** The first match decides. */
const KNOWN_ERRORS: (AgentErrorClassification & { pattern: RegExp })[] = [
  {
    kind: 'context_exceeded',
    pattern: /prompt is too long|context_length_exceeded|context window|context length/i,
    userMessage:
      "This conversation has hit Claude's context window. Start a new session to continue; /clear begins one in this tab.",
    source: 'claude-code',
    severity: 'warn',
  },
  {
    kind: 'rate_limit',
    pattern: /rate[\s_-]?limit|429|too many requests/i,
    userMessage: 'Rate limited by Anthropic. Try again in a moment.',
    source: 'anthropic',
    severity: 'warn',
  },
  {
    kind: 'billing',
    pattern: /billing|payment|credit balance|quota exceeded|insufficient (credits|funds)/i,
    userMessage: 'Billing issue with the Anthropic account. Check your credits and try again.',
    source: 'anthropic',
    severity: 'error',
  },
  {
    kind: 'auth',
    pattern: /authentication|invalid api key|unauthorized|401|403/i,
    userMessage: 'Authentication failed. Check your Anthropic API key in settings.',
    source: 'anthropic',
    severity: 'error',
  },
  {
    kind: 'transient',
    pattern: /etimedout|econnreset|enotfound|network|timeout|50[0234]\b|server[\s_-]?error|overloaded/i,
    userMessage: 'Network or server error talking to Anthropic. Try again in a moment.',
    source: 'anthropic',
    severity: 'warn',
  },
  {
    kind: 'generic',
    pattern: /process (terminated by signal|exited with code)/i,
    userMessage: 'The agent ended unexpectedly. Send a message to continue the conversation.',
    source: 'claude-code',
    severity: 'error',
  },
]

const GENERIC_ERROR: AgentErrorClassification = {
  kind: 'generic',
  userMessage: 'Something went wrong talking to Claude.',
  source: 'claude-code',
  severity: 'error',
}

export function classifyAgentError(error: unknown): AgentErrorClassification {
  const texts = collectErrorTexts(error)
  return KNOWN_ERRORS.find(({ pattern }) => texts.some((text) => pattern.test(text))) ?? GENERIC_ERROR
}

const MAX_DEPTH = 5

function collectErrorTexts(value: unknown, depth = 0, seen = new Set<unknown>()): string[] {
  if (typeof value === 'string') return [value]
  if (typeof value !== 'object' || !value || depth > MAX_DEPTH || seen.has(value)) return []
  seen.add(value)
  const { message, reason, stop_reason, code, error, errors, cause, response } = value as Record<string, unknown>
  const own = [message, reason, stop_reason, code].filter((text) => typeof text === 'string')
  const nested = [error, ...(Array.isArray(errors) ? errors : []), cause, response]
  return [...own, ...nested.flatMap((inner) => collectErrorTexts(inner, depth + 1, seen))]
}
