const ATTRIBUTION_HEADER = /^\*\*Agent:.*?\*\*(?:[ \t]*\|[ \t]*\*\*Autonomy:.*?\*\*)?\s*/gm
/** With a blank line after the rule, only at the end of the text: a quoted conversation looks the same. */
const SIGNATURE = /\n---\nAgent:|\n---\n\n+Agent:.*\s*$/

/** Some agents escape line breaks twice, and the text would arrive as one line. */
export function normalizeBody(text: string): string {
  return text.includes('\n') ? text : text.replaceAll('\\n', '\n')
}

/** Takes out the lines in which agents say who wrote a text. */
export function stripAttribution(text: string): string {
  const [content = ''] = text.replace(ATTRIBUTION_HEADER, '').split(SIGNATURE, 1)
  return content.trim()
}
