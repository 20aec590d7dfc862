import type { JsonSchema } from '@shared/agent-tools/input-schema'
import { agentTools } from '@shared/agent-tools/tool-table'

const schemas = new Map(
  agentTools.flatMap(({ routing, inputSchema }) =>
    'bridgeMethod' in routing ? [[routing.bridgeMethod, inputSchema] as const] : [],
  ),
)

const KINDS = { string: 'a text', number: 'a number', boolean: 'true or false', object: 'an object', array: 'a list' }

/** Ivra finds these itself, although the tools ask for them. */
const OPTIONAL = new Set(['status_field_id', 'status_options'])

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
  if (schema) check(schema, params, '')
  const oneOf = ONE_OF.get(method)
  if (oneOf?.every((key) => params[key] === undefined)) throw new Error(`${oneOf.join(' or ')} is missing`)
}

function check(
  { type, items, properties = {}, required = [], enum: choices }: JsonSchema,
  value: unknown,
  name: string,
): void {
  const kind = Array.isArray(value) ? 'array' : typeof value
  if (kind !== type || value === null) throw new Error(`${name} must be ${KINDS[type]}`)
  if (choices && !choices.includes(value as string)) throw new Error(`${name} must be one of ${choices.join(', ')}`)
  if (items) {
    for (const [index, item] of (value as unknown[]).entries()) check(items, item, `${name}[${index}]`)
  }
  for (const [key, property] of Object.entries(properties)) {
    const path = name ? `${name}.${key}` : key
    const given = (value as Record<string, unknown>)[key] ?? undefined
    if (given !== undefined) check(property, given, path)
    else if (required.includes(key) && !OPTIONAL.has(key)) throw new Error(`${path} is missing`)
  }
}
