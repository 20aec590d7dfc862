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

/**
 * Fails with a message from which an agent can mend its call. Now and then one sends a text for a list, of which every
 * letter would become a label.
 */
export function checkArguments(method: string, params: Record<string, unknown>): void {
  const schema = schemas.get(method)
  if (schema) check(schema, params, '')
}

function check({ type, items, properties = {}, required = [] }: JsonSchema, value: unknown, name: string): void {
  const kind = Array.isArray(value) ? 'array' : typeof value
  if (kind !== type || value === null) throw new Error(`${name} must be ${KINDS[type]}`)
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
