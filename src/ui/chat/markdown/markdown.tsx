import type { MarkdownToJSX } from 'markdown-to-jsx/react'
import ReactMarkdown from 'markdown-to-jsx/react'
import { memo } from 'react'
import styles from './markdown.module.css'
import { markdownComponents } from './markdown-components'

interface Props {
  children: string
  /** How elements are drawn, by tag. Take `markdownComponents` in, or links lead the window away. */
  components?: MarkdownToJSX.Overrides
  /** Hides it from assistive tools. */
  isHidden?: boolean
}

/** GitHub-flavoured Markdown. HTML in it stays text. */
export const Markdown = memo(function Markdown(props: Props) {
  const { children, components = markdownComponents, isHidden } = props
  return (
    <ReactMarkdown
      className={styles.markdown}
      data-markdown
      aria-hidden={isHidden || undefined}
      options={{
        overrides: components,
        disableParsingRawHTML: true,
        disableFrontmatter: true,
        slugify: headingId,
        wrapper: 'div',
        forceWrapper: true,
      }}
    >
      {children}
    </ReactMarkdown>
  )
})

/** As GitHub makes them, which is what links within a document expect. */
function headingId(heading: string): string {
  return heading
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\s_-]/gu, '')
    .replace(/\s/g, '-')
}
