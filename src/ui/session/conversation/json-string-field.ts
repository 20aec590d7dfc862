const JSON_ESCAPE_CHARS: Record<string, string> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f' }

/**
 * Reads a top-level string field from JSON that may be cut off anywhere. A value that is cut off gives its beginning.
 */
export function extractJsonStringField(json: string, key: string): string | undefined {
  let depth = 0
  let currentKey: string | undefined
  // The enclosing brace does not count as nesting.
  for (let index = json.indexOf('"'); index >= 0 && index < json.length; index++) {
    const character = json[index]
    if (character === '"') {
      const end = endOfString(json, index + 1)
      const text = json.slice(index + 1, end)
      index = end
      if (depth > 0) continue
      if (currentKey === key) return unescapeJson(text)
      currentKey = currentKey === undefined ? text : undefined
    } else if (character === '{' || character === '[') depth++
    else if (character === '}' || character === ']') depth = Math.max(0, depth - 1)
    else if (character === ',' && depth === 0) currentKey = undefined
  }
  return undefined
}

function endOfString(json: string, start: number): number {
  let index = start
  while (index < json.length && json[index] !== '"') index += json[index] === '\\' ? 2 : 1
  return index
}

/** An escape that is cut off is left out. */
function unescapeJson(text: string): string {
  return text.replace(/\\(?:u([\da-fA-F]{4})|u[\da-fA-F]*$|(.)|$)/gs, (_, code?: string, letter?: string) => {
    if (code) return String.fromCharCode(Number.parseInt(code, 16))
    return letter ? (JSON_ESCAPE_CHARS[letter] ?? letter) : ''
  })
}
