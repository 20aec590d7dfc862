import { openInBrowser } from '@ui/shell'
import type { MarkdownToJSX } from 'markdown-to-jsx/react'
import { type ComponentProps, isValidElement, type MouseEvent, type ReactNode } from 'react'
import { HighlightedCode, MarkdownCodeBlock } from './code-block'
import { Diagram } from './diagram'

/** Puts the marks, columns and edge of right-to-left text on the right. Paragraphs do that by their style. */
const inOwnDirection = { props: { dir: 'auto' } }

/** The rules for every Markdown text. */
export const markdownComponents: MarkdownToJSX.Overrides = {
  a: Link,
  img: Image,
  pre: CodeBlock,
  ul: inOwnDirection,
  ol: inOwnDirection,
  table: inOwnDirection,
  td: Cell,
  blockquote: inOwnDirection,
}

/** For documents: diagrams are drawn, and code has no Copy button. */
export const documentComponents: MarkdownToJSX.Overrides = { ...markdownComponents, pre: DocumentCodeBlock }

const isWebAddress = (address: string | undefined) => /^https?:\/\//i.test(address ?? '')

/** Only an address that a click can follow looks like a link. Agents also link files, whose path is the tooltip then. */
function Link({ href, title, children }: ComponentProps<'a'>) {
  if (!isWebAddress(href) && !href?.startsWith('#')) return <span title={title ?? href}>{children}</span>
  return (
    <a href={href} title={title} onClick={follow} onAuxClick={(event) => event.button === 1 && follow(event)}>
      {children}
    </a>
  )
}

/** Followed by the page itself, a link would replace the application or, as the routes lie in the hash, its page. */
function follow(event: MouseEvent<HTMLAnchorElement>) {
  event.preventDefault()
  const address = event.currentTarget.getAttribute('href') ?? ''
  if (isWebAddress(address)) return openInBrowser(address)

  const id = decodeHash(address.slice(1))
  const document = event.currentTarget.closest('[data-markdown]')
  document?.querySelector(`[id="${CSS.escape(id)}"]`)?.scrollIntoView({ block: 'start' })
}

function decodeHash(hash: string): string {
  try {
    return decodeURIComponent(hash)
  } catch {
    return hash
  }
}

/** Pages load nothing from other servers, so such a picture is a link to it. */
function Image({ alt, src, title }: ComponentProps<'img'>) {
  if (src?.startsWith('data:image/')) return <img src={src} alt={alt ?? ''} title={title} />
  const name = alt || 'Image'
  return isWebAddress(src) ? (
    <Link href={src} title={title}>
      {name}
    </Link>
  ) : (
    name
  )
}

/** A table that is too wide scrolls, but first the browser would squeeze sentences to a word per line. */
function Cell({ children, ...cell }: ComponentProps<'td'>) {
  return (
    <td {...cell} data-long={textLengthOf(children) > LONG_CELL || undefined}>
      {children}
    </td>
  )
}

const LONG_CELL = 40

function textLengthOf(node: ReactNode): number {
  if (typeof node === 'string') return node.length
  if (Array.isArray(node)) return node.reduce((length, child) => length + textLengthOf(child), 0)
  return isValidElement<{ children?: ReactNode }>(node) ? textLengthOf(node.props.children) : 0
}

function CodeBlock(block: ComponentProps<'pre'>) {
  const code = fencedCodeOf(block)
  return code ? <MarkdownCodeBlock {...code} /> : <pre {...block} />
}

function DocumentCodeBlock(block: ComponentProps<'pre'>) {
  const code = fencedCodeOf(block)
  if (!code) return <pre {...block} />
  return code.language === 'mermaid' ? <Diagram source={code.text.replace(/\n$/, '')} /> : <HighlightedCode {...code} />
}

/** Undefined for a block that names no language. */
function fencedCodeOf({ children }: ComponentProps<'pre'>): { language: string; text: string } | undefined {
  const { className, children: text } = (children as { props?: ComponentProps<'code'> } | undefined)?.props ?? {}
  const language = className?.match(/(?:^|\s)language-(\S+)/)?.[1]
  return language && typeof text === 'string' ? { language, text } : undefined
}
