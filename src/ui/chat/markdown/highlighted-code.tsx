import hljs from 'highlight.js/lib/common'
import dockerfile from 'highlight.js/lib/languages/dockerfile'
import protobuf from 'highlight.js/lib/languages/protobuf'
import { useMemo } from 'react'

hljs.registerLanguage('dockerfile', dockerfile)
hljs.registerLanguage('protobuf', protobuf)

/** Above this, guessing the language would hold the page up. */
const LONGEST_GUESS = 20_000

export default function HighlightedCode({ language, text }: { language: string; text: string }) {
  const html = useMemo(() => highlight(language, text), [language, text])
  const className = `hljs language-${language}`
  return (
    <pre>
      {html === null ? (
        <code className={className}>{text}</code>
      ) : (
        // biome-ignore lint/security/noDangerouslySetInnerHtml: the highlighter escapes the code.
        <code className={className} dangerouslySetInnerHTML={{ __html: html }} />
      )}
    </pre>
  )
}

function highlight(language: string, text: string): string | null {
  if (hljs.getLanguage(language)) return hljs.highlight(text, { language, ignoreIllegals: true }).value
  return text.length > LONGEST_GUESS ? null : hljs.highlightAuto(text).value
}
