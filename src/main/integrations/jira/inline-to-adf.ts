import type { Token } from 'marked'
import type { AdfMark, AdfNode } from './adf'

/** Other tags are text that its author forgot to mark as code, such as "List<String>" or "/users/<id>". */
const FORMATTING_TAG =
  /^<(!--|\/?(a|abbr|b|big|center|code|del|details|div|em|font|i|img|ins|kbd|mark|p|picture|pre|q|s|samp|script|small|source|span|strike|strong|style|sub|summary|sup|table|tbody|td|th|thead|tr|tt|u|var)\b)/i

const MARK_TYPES: Record<string, string> = { em: 'em', strong: 'strong', del: 'strike', link: 'link', codespan: 'code' }

export function inlineToAdf(tokens: Token[]): AdfNode[] {
  // Jira refuses empty text nodes.
  return tokens.flatMap(convert).filter((node) => node.text !== '')
}

export function childrenOf(token: Token): Token[] {
  return ('tokens' in token && token.tokens) || []
}

function convert(token: Token): AdfNode[] {
  const children = childrenOf(token)
  switch (token.type) {
    case 'text':
      return children.length > 0 ? inlineToAdf(children) : [{ type: 'text', text: tokenText(token) }]
    case 'em':
    case 'strong':
    case 'del':
      return children.map((child) => (child.type === 'br' ? { type: 'hardBreak' } : markedText(child, token)))
    case 'link':
      return children.length > 1 ? children.map((child) => markedText(child, token)) : [markedText(token)]
    case 'codespan':
      return [markedText(token)]
    case 'escape':
      return [{ type: 'text', text: token.text }]
    case 'br':
      return [{ type: 'hardBreak' }]
    case 'html':
      if (/^<br\b/i.test(token.raw)) return [{ type: 'hardBreak' }]
      return FORMATTING_TAG.test(token.raw) ? [] : [{ type: 'text', text: token.raw }]
    case 'image': // Jira has images only between paragraphs, where the others have been put.
      return [{ type: 'text', text: token.text || token.href, marks: [{ type: 'link', attrs: { href: token.href } }] }]
    default:
      return []
  }
}

/** One text node with the marks of `parent`, of the token, and of each only child below it. */
function markedText(token: Token, parent?: Token): AdfNode {
  const marks = new Map<string, AdfMark>()
  for (const link of [...(parent ? [parent] : []), ...chainOf(token)]) {
    const type = MARK_TYPES[link.type]
    if (type) marks.set(type, link.type === 'link' ? { type, attrs: { href: link.href } } : { type })
  }
  // Code may be a link, but have no other mark.
  const allowed = [...marks.values()].filter(({ type }) => !marks.has('code') || type === 'code' || type === 'link')
  return { type: 'text', text: tokenText(token), marks: allowed }
}

function chainOf(token: Token): Token[] {
  const [child, sibling] = childrenOf(token)
  return child && !sibling ? [token, ...chainOf(child)] : [token]
}

/** Soft line breaks become spaces. */
function tokenText(token: Token): string {
  const innermost = chainOf(token).findLast((link) => 'text' in link && link.text)
  const raw: string = innermost && 'text' in innermost ? innermost.text : ''
  // Where a token has several parts, its text still holds their escapes.
  const text = innermost && childrenOf(innermost).length > 0 ? raw.replace(/\\([!-/:-@[-`{-~])/g, '$1') : raw
  return text.replace(/\n$/, '').replace(/\s+/g, ' ')
}
