import { readJsonLines } from '@main/core/files/json-lines'
import { asList, asObject, asText, blockTypeOf, type TranscriptLine } from './transcript-lines'

interface ContentBlock {
  type: string
  text: string
}

/** The beginnings of what one request sent and received. Empty when the transcript has no such message. */
export async function getRequestContent(
  transcript: string,
  messageId: string,
): Promise<{ label: string; blocks: ContentBlock[] }[]> {
  let input: unknown[] = []
  let output: unknown[] | undefined
  for await (const { record: line } of readJsonLines<TranscriptLine>(transcript)) {
    const message = asObject(line?.message)
    if (!message) continue
    if (line?.type === 'user' && !output) input = asList(message.content)
    if (line?.type === 'assistant' && (asText(message.id) ?? '') === messageId) {
      output = [...(output ?? []), ...asList(message.content)]
    }
  }
  if (!output) return []

  return [
    {
      label: 'User Input',
      blocks: input.map((block) => ({ type: blockTypeOf(block), text: cut(textOf(block), 500) })),
    },
    { label: 'Tool Results', blocks: output.flatMap(toolResultOf) },
    { label: 'Assistant Output', blocks: output.flatMap(assistantOutputOf) },
  ].filter(({ blocks }) => blocks.length > 0)
}

function toolResultOf(block: unknown): ContentBlock[] {
  const { type, content } = asObject(block) ?? {}
  return type === 'tool_result' ? [{ type, text: cut(asList(content).map(textOf).join('\n'), 1000) }] : []
}

function assistantOutputOf(block: unknown): ContentBlock[] {
  const { type, text, name, input } = asObject(block) ?? {}
  if (type === 'text') return [{ type, text: cut(asText(text), 1000) }]
  if (type !== 'tool_use') return []
  return [{ type, text: `[Tool: ${asText(name) ?? 'unknown'}] ${cut(JSON.stringify(input), 300)}` }]
}

const textOf = (block: unknown) => asText(asObject(block)?.text) ?? JSON.stringify(block)
const cut = (text: string | undefined, length: number) => text?.slice(0, length) ?? ''
