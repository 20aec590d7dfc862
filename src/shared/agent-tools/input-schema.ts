/** The part of JSON Schema that tools describe their arguments with. */
export interface JsonSchema {
  type: 'string' | 'number' | 'boolean' | 'object' | 'array'
  description?: string
  items?: JsonSchema
  /**
   * `checkSchema` looks at these keys alone, so an argument that is not listed passes unnoticed.
   */
  properties?: Arguments
  required?: string[]
  enum?: string[]
  /**
   * Counts the entries of a list; without it an empty list will do.
   */
  minItems?: number
  /**
   * Works as a switch in `checkSchema`: any number above zero asks for one character that is not
   * blank, and the length is not compared.
   */
  minLength?: number
}

export type Arguments = Record<string, JsonSchema>

/**
 * Accepts an empty text, unlike `filledText`.
 */
export const text = (description: string): JsonSchema => ({ type: 'string', description })
/** More than blanks. */
export const filledText = (description: string): JsonSchema => ({ ...text(description), minLength: 1 })
export const choice = (values: string[], description: string): JsonSchema => ({
  type: 'string',
  description,
  enum: values,
})
export const number = (description: string): JsonSchema => ({ type: 'number', description })
export const flag = (description: string): JsonSchema => ({ type: 'boolean', description })
/**
 * Names no properties, so whatever the object holds is accepted.
 */
export const record = (description: string): JsonSchema => ({ type: 'object', description })
export const list = (items: JsonSchema, description: string): JsonSchema => ({ type: 'array', description, items })

/** An object of which every field must be there. */
export const fields = (properties: Arguments, description?: string): JsonSchema => ({
  type: 'object',
  ...(description && { description }),
  properties,
  required: Object.keys(properties),
})
