import type { AdfNode } from './adf'

const INLINE_TYPES = ['text', 'hardBreak', 'inlineCard', 'mention', 'emoji', 'status', 'date']
/** Marks and their markers, outermost first. */
const MARKERS: [type: string, marker: string][] = [
  ['link', ''],
  ['strong', '**'],
  ['em', '*'],
  ['strike', '~~'],
]

/** Converts a Jira description or comment to Markdown. Old ones are plain text already. */
export function adfToMarkdown(document: AdfNode | string | null | undefined): string {
  if (!document) return ''
  return typeof document === 'string' ? document : blockToMarkdown(document)
}

function blockToMarkdown(node: AdfNode): string {
  const { type, attrs = {}, content = [] } = node
  switch (type) {
    case 'heading':
      return `${'#'.repeat(Number(attrs.level) || 1)} ${inlineToMarkdown(content)}`
    case 'codeBlock':
      return codeToMarkdown(content.map(({ text }) => text).join(''), attrs.language)
    case 'rule':
      return '---'
    case 'blockquote':
    case 'panel':
      return `> ${blocksToMarkdown(content).replaceAll('\n', '\n> ')}`
    case 'bulletList':
    case 'taskList':
    case 'decisionList':
      return listToMarkdown(content, () => '-')
    case 'orderedList':
      return listToMarkdown(content, (index) => `${(Number(attrs.order) || 1) + index}.`)
    case 'expand':
    case 'nestedExpand':
      return [attrs.title && `**${escapeText(`${attrs.title}`)}**`, blocksToMarkdown(content)]
        .filter(Boolean)
        .join('\n\n')
    case 'table':
      return tableToMarkdown(content)
    case 'media':
      return attrs.url ? `![${attrs.alt ?? ''}](${attrs.url})` : `${attrs.alt ?? ''}`
  }
  if (content.length === 0) return inlineToMarkdown([node])
  return content.some(isInline) ? escapeLineStarts(inlineToMarkdown(content).trim()) : blocksToMarkdown(content)
}

const isInline = ({ type }: AdfNode) => INLINE_TYPES.includes(type)
const isList = ({ type }: AdfNode) => type.endsWith('List')

function blocksToMarkdown(nodes: AdfNode[]): string {
  return nodes.map(blockToMarkdown).filter(Boolean).join('\n\n')
}

function codeToMarkdown(code: string, language: unknown): string {
  const fence = '`'.repeat(Math.max(3, ...Array.from(code.matchAll(/`+/g), ([run]) => run.length + 1)))
  return `${fence}${language && language !== 'text' ? language : ''}\n${code && `${code}\n`}${fence}`
}

function listToMarkdown(items: AdfNode[], bulletOf: (index: number) => string): string {
  const lines = items.map((item, index) => {
    const { type, attrs, content = [] } = item
    // The lists below a task stand beside it.
    if (isList(item)) return `  ${indented(blockToMarkdown(item), 2)}`
    const bullet = bulletOf(index)
    const box = type === 'taskItem' ? `[${attrs?.state === 'DONE' ? 'x' : ' '}] ` : ''
    const isTight = content.slice(1).every(isList)
    const text = isTight ? content.map(blockToMarkdown).join('\n') : blockToMarkdown(item)
    return `${bullet} ${box}${indented(text, bullet.length + 1)}`
  })
  return lines.join('\n')
}

/** Indents the lines after the first. */
function indented(text: string, width: number): string {
  return text.replace(/\n(?=.)/g, `\n${' '.repeat(width)}`)
}

/** The first row becomes the header, which Markdown demands. */
function tableToMarkdown(rows: AdfNode[]): string {
  const lines = rows.map(({ content = [] }) => {
    const cells = content.map((cell) => blockToMarkdown(cell).trim().replace(/\s+/g, ' ').replaceAll('|', '\\|'))
    return `| ${cells.join(' | ')} |`
  })
  const columns = rows[0]?.content ?? []
  return [lines[0], `|${columns.map(() => '---|').join('')}`, ...lines.slice(1)].join('\n')
}

/** Neighbours with the same outer mark get one pair of markers. */
function inlineToMarkdown(nodes: AdfNode[], [outer, ...inner] = MARKERS): string {
  if (!outer) return nodes.map(textOf).join('')
  const [type, marker] = outer
  const groups: { target: string | undefined; nodes: AdfNode[] }[] = []
  for (const node of nodes) {
    const mark = node.marks?.find((mark) => mark.type === type)
    const target = mark && (mark.attrs?.href ?? '')
    const last = groups.at(-1)
    if (last && last.target === target) last.nodes.push(node)
    else groups.push({ target, nodes: [node] })
  }
  return groups
    .map(({ target, nodes }) => {
      const text = inlineToMarkdown(nodes, inner)
      // Beside a space a marker would stand as text.
      const marked = text.trim()
      if (target === undefined || !marked || marked === target) return text
      return text.replace(marked, () => (target ? `[${marked}](${target})` : `${marker}${marked}${marker}`))
    })
    .join('')
}

function textOf({ type, text = '', attrs = {}, marks = [] }: AdfNode): string {
  if (type === 'hardBreak') return '  \n'
  if (type === 'date') return new Date(Number(attrs.timestamp)).toJSON()?.slice(0, 10) ?? ''
  if (marks.some((mark) => mark.type === 'code')) return text.includes('`') ? `\`\` ${text} \`\`` : `\`${text}\``
  return escapeText(text) || `${attrs.text || attrs.url || attrs.shortName || ''}`
}

/** Otherwise the text would change, or vanish like "<Button>", when an agent writes it back. */
function escapeText(text: string): string {
  return text
    .replace(/\\(?=[!-/:-@[-`{-~])/g, '\\\\')
    .replace(/`|<(?=[a-z/!]|$)|(?<=\S)\*|\*(?=\S)/gi, '\\$&')
    .replace(/(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/gu, '\\_')
    .replace(/.+/g, escapeTildes)
    .replace(/[^\]]+(\][(:])?/g, (part, isLink) => (isLink ? part.replaceAll('[', '\\[') : part))
    .replace(/^\[(?=[ x]\]\s)/i, '\\[')
}

/** Escapes those that could begin or end struck-out text. */
function escapeTildes(line: string): string {
  const first = line.indexOf('~')
  if (first < 0) return line
  const last = Array.from(line.matchAll(/(?<=\S)~/g)).at(-1)?.index ?? 0
  return line.replace(/(?<=(\S?))~(?=(\S?))/g, (tilde, before, after, index) =>
    (after && index + 2 < last) || (before && first < index - 1) ? `\\${tilde}` : tilde,
  )
}

/** A paragraph may begin like a heading, list, quote or rule. */
function escapeLineStarts(paragraph: string): string {
  return paragraph
    .replace(/^(?=#{1,6}(\s|$)|>|[-+*](\s|$)|[-=]+$)/gm, '\\')
    .replace(/^(\d{1,9})(?=[.)](\s|$))/gm, '$1\\')
}
