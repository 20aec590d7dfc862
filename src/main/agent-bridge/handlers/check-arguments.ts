import { checkSchema } from '@shared/agent-tools/check-schema'
import { agentTools } from '@shared/agent-tools/tool-table'

const schemas = new Map(
  agentTools.flatMap(({ routing, inputSchema }) =>
    'bridgeMethod' in routing ? [[routing.bridgeMethod, inputSchema] as const] : [],
  ),
)

/** Drops null and empty optional arguments, which some models send in place of leaving them out. */
export function withoutBlanks(method: string, params: Record<string, unknown>): Record<string, unknown> {
  const required = schemas.get(method)?.required ?? []
  const isGiven = ([key, value]: [string, unknown]) => value !== null && (value !== '' || required.includes(key))
  return Object.fromEntries(Object.entries(params).filter(isGiven))
}

/** Added to each call by the agent's MCP server, or by the agent itself for its working directory. */
const OF_CALLER = ['tab_id', 'tabId', 'run_id', 'cwd']

/**
 * Drops what the tool does not declare from the call of an agent in a tab. By naming another repository or server there, an
 * agent that obeys a stranger's issue could publish with the user's account.
 */
export function declaredArguments(method: string, params: Record<string, unknown>): Record<string, unknown> {
  const { properties } = schemas.get(method) ?? {}
  if (!properties || !(params.tab_id || params.tabId)) return params
  const isDeclared = ([key]: [string, unknown]) => Object.hasOwn(properties, key) || OF_CALLER.includes(key)
  return Object.fromEntries(Object.entries(params).filter(isDeclared))
}

/** At least one of these optional arguments is needed, or the call would do nothing and report success. */
const ONE_OF = new Map([
  ['editIssue', ['title', 'body']],
  ['editPr', ['title', 'body']],
  ['addLabel', ['labels', 'dispatch']],
])

/**
 * Validates the arguments against the tool's schema, with a message that lets the agent correct its call. Unchecked, a
 * string sent in place of a list would add one label per letter.
 */
export function checkArguments(method: string, params: Record<string, unknown>): void {
  const schema = schemas.get(method)
  if (schema) checkSchema(schema, params)
  const oneOf = ONE_OF.get(method)
  if (oneOf?.every((key) => !params[key] || (params[key] as unknown[]).length === 0))
    throw new Error(`${oneOf.join(' or ')} is missing`)
}
