/** What is wrong with the user's list of models, or nothing when it can be used. */
export function validateModelRegistryJson(text: string): string | undefined {
  let entries: unknown
  try {
    entries = JSON.parse(text)
  } catch {
    return 'Invalid JSON'
  }
  if (!Array.isArray(entries)) return 'Must be a JSON array'

  for (const [index, entry] of entries.entries()) {
    if (typeof entry !== 'object' || entry === null) return `Entry ${index} is not an object`
    if (typeof entry.id !== 'string' || entry.id === '') return `Entry ${index} must have a non-empty "id" string`
  }
  return undefined
}
