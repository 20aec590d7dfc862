/*
 * Compares a value with a schema by walking down both together, and throws at the first mismatch.
 * The kind is settled first, because the casts in the later checks rely on it. Each step down
 * extends the path, so that a message can name `options[0].label`.
 */
import type { JsonSchema } from './input-schema'

const KINDS = { string: 'a text', number: 'a number', boolean: 'true or false', object: 'an object', array: 'a list' }

/** Ivra finds these itself, although the tools ask for them. */
const OPTIONAL = new Set(['status_field_id', 'status_options', 'cwd', 'format'])

/** Fails with a message that names the argument as the agent knows it. */
export function checkSchema(schema: JsonSchema, value: unknown, name = ''): void {
  const { type, items, properties = {}, required = [], enum: choices, minLength, minItems = 0 } = schema
  const kind = Array.isArray(value) ? 'array' : typeof value
  // `typeof null` is 'object', so null needs its own test.
  if (kind !== type || value === null) throw new Error(`${name} must be ${KINDS[type]}`)
  if (minLength && !(value as string).trim()) throw new Error(`${name} must not be empty`)
  if (choices && !choices.includes(value as string)) throw new Error(`${name} must be one of ${choices.join(', ')}`)
  if (items) {
    if ((value as unknown[]).length < minItems) throw new Error(`${name} must have at least ${minItems} item`)
    for (const [index, item] of (value as unknown[]).entries()) checkSchema(items, item, `${name}[${index}]`)
  }
  for (const [key, property] of Object.entries(properties)) {
    const path = name ? `${name}.${key}` : key
    // Null counts as left out: it passes for an optional argument and is "missing" for a required
    // one.
    const given = (value as Record<string, unknown>)[key] ?? undefined
    if (given !== undefined) checkSchema(property, given, path)
    else if (required.includes(key) && !OPTIONAL.has(key)) throw new Error(`${path} is missing`)
  }
}
