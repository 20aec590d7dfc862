import { text } from 'node:stream/consumers'
import { startServer } from './http-server'

/** What the model does: `yield` calls a tool and gives its answer as text, the returned text ends the turn. */
export type ModelScript = () => Generator<{ tool: string; input?: object }, string, string>

type Block = { type: string; text?: string; tool_use_id?: string; content?: string | Block[] }
interface ModelRequest {
  tools?: { name: string }[]
  messages: { role: string; content: string | Block[] }[]
}

/**
 * Stands in for the model behind coding agents: speaks the Messages API, and follows the script from its beginning at
 * every prompt. A script that fails ends its turn with the failure's text.
 */
export async function startModelServer(script: ModelScript): Promise<{ url: string; requests: ModelRequest[] }> {
  const requests: ModelRequest[] = []
  const waiting = new Map<string | undefined, ReturnType<ModelScript>>()

  function next(request: ModelRequest): object {
    // Agents also ask for a title of the session and the like.
    if (!request.tools?.length) return { type: 'text', text: 'Test' }
    const said = request.messages.findLast(({ role }) => role === 'user')?.content
    const answer = Array.isArray(said) ? said.findLast(({ type }) => type === 'tool_result') : undefined
    const run = waiting.get(answer?.tool_use_id) ?? script()
    try {
      const { done, value } = run.next(textOf(answer?.content))
      if (done) return { type: 'text', text: value }
      const id = `toolu_${requests.length}`
      waiting.set(id, run)
      return { type: 'tool_use', id, name: value.tool, input: value.input ?? {} }
    } catch (error) {
      return { type: 'text', text: String(error) }
    }
  }

  const url = await startServer(async (request, response) => {
    const body = await text(request)
    if (!/^\/v1\/messages(\?|$)/.test(request.url ?? '')) return response.writeHead(404).end('{}')
    requests.push(JSON.parse(body))
    const block = next(JSON.parse(body)) as { type: string; text?: string; input?: object }

    response.writeHead(200, { 'Content-Type': 'text/event-stream' })
    const send = (type: string, fields: object = {}) =>
      response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`)
    const usage = { input_tokens: 10, output_tokens: 5 }
    const isTool = block.type === 'tool_use'
    send('message_start', {
      message: { id: `msg_${requests.length}`, type: 'message', role: 'assistant', model: 'test', content: [], usage },
    })
    send('content_block_start', {
      index: 0,
      content_block: isTool ? { ...block, input: {} } : { type: 'text', text: '' },
    })
    send('content_block_delta', {
      index: 0,
      delta: isTool
        ? { type: 'input_json_delta', partial_json: JSON.stringify(block.input) }
        : { type: 'text_delta', text: block.text },
    })
    send('content_block_stop', { index: 0 })
    send('message_delta', { delta: { stop_reason: isTool ? 'tool_use' : 'end_turn', stop_sequence: null }, usage })
    send('message_stop')
    response.end()
  })
  return { url, requests }
}

function textOf(content: string | Block[] = ''): string {
  return typeof content === 'string' ? content : content.map(({ text }) => text ?? '').join('')
}
