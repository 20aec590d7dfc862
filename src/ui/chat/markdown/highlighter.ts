import hljs from 'highlight.js/lib/common'
import dockerfile from 'highlight.js/lib/languages/dockerfile'
import protobuf from 'highlight.js/lib/languages/protobuf'
import { languageOfPath } from './language-of-path'

hljs.registerLanguage('dockerfile', dockerfile)
hljs.registerLanguage('protobuf', protobuf)

/** Detection tries every language, so it gets only the beginning of a text. */
const DETECTION_SAMPLE = 600

/** The text as escaped HTML with its tokens marked. An unknown language is detected from the text. */
export function highlightCode(text: string, language: string | undefined): string {
  return hljs.highlight(text, { language: knownLanguage(language, text), ignoreIllegals: true }).value
}

export const highlightForPath = (text: string, path: string) => highlightCode(text, languageOfPath(path))

/** Each line by itself, because an excerpt may begin in the middle of a string or comment. */
export function highlightLines(lines: readonly string[], path: string): string[] {
  const language = knownLanguage(languageOfPath(path), lines.join('\n'))
  return lines.map((line) => highlightCode(line, language))
}

function knownLanguage(language: string | undefined, text: string): string {
  if (language && hljs.getLanguage(language)) return language
  return hljs.highlightAuto(text.slice(0, DETECTION_SAMPLE)).language ?? 'plaintext'
}
