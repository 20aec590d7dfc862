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

/** Nodes whose text or address stands in their attributes. */
const LABELLED_TYPES = ['inlineCard', 'blockCard', 'embedCard', 'mention', 'emoji', 'status']

const INLINE_PARENTS = ['paragraph', 'heading', 'codeBlock', 'taskItem', 'decisionItem']

/** The texts of a document in their order, one block per line. Old descriptions are plain text already. */
export function adfToText(node: AdfNode | string | null | undefined): string {
  if (!node) return ''
  if (typeof node === 'string') return node
  const { type, text = '', attrs, content = [] } = node
  if (type === 'hardBreak') return '\n'
  const label = LABELLED_TYPES.includes(type) ? attrs?.text || attrs?.url || attrs?.shortName : undefined
  return `${text}${label ?? ''}${content.map(adfToText).join(INLINE_PARENTS.includes(type) ? '' : '\n')}`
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
