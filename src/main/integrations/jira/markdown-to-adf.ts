import { randomUUID } from 'node:crypto'
import { Lexer, type MarkedToken, type Token, type Tokens } from 'marked'
import { type AdfNode, parseAdfPassthrough } from './adf'
import { childrenOf, inlineToAdf } from './inline-to-adf'

/** Jira allows fewer kinds of blocks inside list items and quotes, and refuses a whole text for one misplaced block. */
type Container = 'document' | 'item' | 'quote'

/** Throws only for a malformed `<adf>` block. */
export function markdownToAdf(markdown: string): AdfNode & { version: 1 } {
  return { version: 1, type: 'doc', content: blocksToAdf(new Lexer({ gfm: true }).lex(markdown), 'document') }
}

function blocksToAdf(tokens: Token[], container: Container): AdfNode[] {
  return (tokens as MarkedToken[]).flatMap((token) => blockToAdf(token, container))
}

function blockToAdf(token: MarkedToken, container: Container): AdfNode[] {
  const isNested = container !== 'document'
  switch (token.type) {
    case 'paragraph':
      // An <adf> block that begins with its JSON on the same line is a paragraph to the lexer.
      return parseAdfPassthrough(token.raw) ?? paragraphBlocks(token.tokens)
    case 'text': // The content of an item in a tight list.
      return [paragraph([token])]
    case 'heading':
      if (isNested) return [paragraph(token.tokens)]
      return [{ type: 'heading', attrs: { level: token.depth }, content: inlineToAdf(token.tokens) }]
    case 'list':
      return [container !== 'quote' && isTaskList(token) ? taskListToAdf(token) : plainListToAdf(token, container)]
    case 'code': {
      const content = token.text ? [{ type: 'text', text: token.text }] : []
      return [{ type: 'codeBlock', attrs: { language: token.lang || 'text' }, content }]
    }
    case 'blockquote': {
      const content = blocksToAdf(token.tokens, 'quote')
      return isNested ? content : [{ type: 'blockquote', content: orEmptyParagraph(content) }]
    }
    case 'hr':
      return isNested ? [] : [{ type: 'rule' }]
    case 'table':
      return isNested ? [token.header, ...token.rows].map(rowToParagraph) : [tableToAdf(token)]
    case 'html':
      return parseAdfPassthrough(token.raw) ?? textOfHtml(token.raw)
    default:
      return []
  }
}

/** Images are blocks in Jira, so each one splits the paragraph. */
function paragraphBlocks(tokens: Token[]): AdfNode[] {
  const index = tokens.findIndex(({ type }) => type === 'image')
  if (index < 0) return tokens.some(({ type }) => type !== 'checkbox') ? [paragraph(tokens)] : []
  const { href, text } = tokens[index] as Tokens.Image
  const media = { type: 'media', attrs: { type: 'external', url: href, alt: text } }
  return [
    ...paragraphBlocks(tokens.slice(0, index)),
    { type: 'mediaSingle', attrs: { layout: 'center' }, content: [media] },
    ...paragraphBlocks(tokens.slice(index + 1)),
  ]
}

/** Jira has no HTML, but the text between the tags may be part of what the author says. */
function textOfHtml(html: string): AdfNode[] {
  const content = inlineToAdf(Lexer.lexInline(html.trim(), { gfm: true })).filter(({ text }) => text?.trim())
  return content.length > 0 ? [{ type: 'paragraph', content }] : []
}

function paragraph(tokens: Token[]): AdfNode {
  return { type: 'paragraph', content: inlineToAdf(tokens) }
}

function orEmptyParagraph(blocks: AdfNode[]): AdfNode[] {
  return blocks.length > 0 ? blocks : [paragraph([])]
}

function plainListToAdf({ ordered, start, items }: Tokens.List, container: Container): AdfNode {
  const content = items.map(({ tokens }) => ({
    type: 'listItem',
    content: orEmptyParagraph(blocksToAdf(tokens, container === 'quote' ? 'quote' : 'item')),
  }))
  return ordered ? { type: 'orderedList', attrs: { order: start || 1 }, content } : { type: 'bulletList', content }
}

const isText = ({ type }: Token) => type === 'text' || type === 'paragraph'
const isList = (token: Token): token is Tokens.List => token.type === 'list'

/** A task item can hold only text and be followed by further task lists. */
function isTaskList({ items }: Tokens.List): boolean {
  const fits = (token: Token) =>
    isList(token) ? isTaskList(token) : isText(token) || /^(checkbox|space)$/.test(token.type)
  return items.every(({ task, tokens }) => task && tokens.every(fits))
}

function taskListToAdf({ items }: Tokens.List): AdfNode {
  const content = items.flatMap(({ checked, tokens }) => {
    const paragraphs = tokens.filter(isText).map((token) => inlineToAdf(childrenOf(token)))
    const item = {
      type: 'taskItem',
      attrs: { localId: randomUUID(), state: checked ? 'DONE' : 'TODO' },
      content: joinInline(paragraphs, { type: 'hardBreak' }),
    }
    return [item, ...tokens.filter(isList).map(taskListToAdf)]
  })
  return { type: 'taskList', attrs: { localId: randomUUID() }, content }
}

function tableToAdf({ header, rows }: Tokens.Table): AdfNode {
  const toRow = (cells: Tokens.TableCell[], type: string): AdfNode => ({
    type: 'tableRow',
    content: cells.map(({ tokens }) => {
      const blocks = paragraphBlocks(tokens)
      return {
        type,
        content: blocks.length > 0 ? blocks : [{ type: 'paragraph', content: [{ type: 'text', text: ' ' }] }],
      }
    }),
  })
  return { type: 'table', content: [toRow(header, 'tableHeader'), ...rows.map((row) => toRow(row, 'tableCell'))] }
}

function rowToParagraph(cells: Tokens.TableCell[]): AdfNode {
  const texts = cells.map(({ tokens }) => inlineToAdf(tokens))
  return { type: 'paragraph', content: joinInline(texts, { type: 'text', text: ' | ' }) }
}

function joinInline(runs: AdfNode[][], separator: AdfNode): AdfNode[] {
  return runs.flatMap((run, index) => (index > 0 ? [separator, ...run] : run))
}
