import { useClipboard } from '@mantine/hooks'
import { Check, Copy } from 'lucide-react'
import { createContext, use, useMemo } from 'react'
import styles from './code-block.module.css'
import { CodeText, markDirections } from './direction-marks'
import { useHighlighter } from './use-highlighter'

/** True inside Markdown that is still being streamed. */
export const IsGrowing = createContext(false)

/** A growing block is highlighted again at every frame, so beyond this length it stays plain until it is complete. */
const LONGEST_GROWING = 4000
const LONGEST = 100_000

interface Props {
  language: string
  text: string
}

/** Highlighted code under a bar with its language and a Copy button. */
export function MarkdownCodeBlock({ language, text }: Props) {
  const { copy, copied } = useClipboard({ timeout: 2000 })
  return (
    <div className={styles.block}>
      <div className={styles.bar}>
        <span>{language}</span>
        <button
          type="button"
          className="quiet-button"
          aria-label="Copy code"
          onClick={() => copy(text.replace(/\n$/, ''))}
        >
          {copied ? <Check size={12} /> : <Copy size={12} />}
          {copied ? 'Copied' : 'Copy'}
        </button>
      </div>
      <HighlightedCode language={language} text={text} />
    </div>
  )
}

export function HighlightedCode({ language, text }: Props) {
  const highlighter = useHighlighter()
  const isTooLong = text.length > (use(IsGrowing) ? LONGEST_GROWING : LONGEST)
  const html = useMemo(
    () => (isTooLong || !highlighter ? undefined : markDirections(highlighter.highlightCode(text, language))),
    [highlighter, isTooLong, language, text],
  )
  return (
    <pre>
      {html === undefined ? (
        <code className={`language-${language}`}>
          <CodeText>{text}</CodeText>
        </code>
      ) : (
        // biome-ignore lint/security/noDangerouslySetInnerHtml: the highlighter escapes the code.
        <code className={`hljs language-${language}`} dangerouslySetInnerHTML={{ __html: html }} />
      )}
    </pre>
  )
}
