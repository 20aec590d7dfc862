import { checkSchema } from '@shared/agent-tools/check-schema'
import { agentTools } from '@shared/agent-tools/tool-table'

const schemas = new Map(
  agentTools.flatMap(({ routing, inputSchema }) =>
    'bridgeMethod' in routing ? [[routing.bridgeMethod, inputSchema] as const] : [],
  ),
)

/** Some models send every argument, and mean by null or an empty text that they do not give it. */
export function withoutBlanks(method: string, params: Record<string, unknown>): Record<string, unknown> {
  const required = schemas.get(method)?.required ?? []
  const isGiven = ([key, value]: [string, unknown]) => value !== null && (value !== '' || required.includes(key))
  return Object.fromEntries(Object.entries(params).filter(isGiven))
}

/** Of these arguments each is optional, but without any of them the call would do nothing, and report success. */
const ONE_OF = new Map([
  ['editIssue', ['title', 'body']],
  ['editPr', ['title', 'body']],
  ['addLabel', ['labels', 'dispatch']],
])

/**
 * Fails with a message from which an agent can mend its call. Now and then one sends a text for a list, of which every
 * letter would become a label.
 */
export function checkArguments(method: string, params: Record<string, unknown>): void {
  const schema = schemas.get(method)
  if (schema) checkSchema(schema, params)
  const oneOf = ONE_OF.get(method)
  if (oneOf?.every((key) => !params[key] || (params[key] as unknown[]).length === 0))
    throw new Error(`${oneOf.join(' or ')} is missing`)
}
