/** A node of the Atlassian Document Format, in which Jira stores rich text. */
export interface AdfNode {
  type: string
  attrs?: Record<string, unknown>
  content?: AdfNode[]
  text?: string
  marks?: AdfMark[]
}

export interface AdfMark {
  type: string
  attrs?: { href: string }
}

/** The nodes of an `<adf>JSON</adf>` block, with which authors write what Markdown lacks; undefined for other text. */
export function parseAdfPassthrough(raw: string): AdfNode[] | undefined {
  const json = /^<adf>(.*)<\/adf>$/is.exec(raw.trim())?.[1]?.trim()
  if (json === undefined) return undefined
  if (json === '') throw new Error('<adf> tag content is empty — expected a JSON object or array')

  let value: unknown
  try {
    value = JSON.parse(json)
  } catch {
    throw new Error(`Invalid JSON in <adf> tag: ${json}`)
  }
  if (typeof value !== 'object' || value === null) {
    throw new Error(`ADF node must be a JSON object or array, got: ${JSON.stringify(value)}`)
  }
  return (Array.isArray(value) ? value : [value]).map((node, index) => {
    if (typeof node !== 'object' || node === null || Array.isArray(node)) {
      throw new Error(`ADF node must be a JSON object or array of objects (item ${index} is not an object)`)
    }
    if (typeof node.type !== 'string' || !node.type) throw new Error('ADF node must have a "type" string property')
    return node
  })
}
