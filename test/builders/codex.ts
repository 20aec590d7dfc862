import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { fetchAgent } from '../../scripts/fetch-agents.mjs'
import { executable } from './executable'
import { startServer } from './http-server'
import { installAgentAndIdentity, type Place } from './program'

/** A text ends the turn. The tools of an MCP server are in the namespace `mcp__<server>`. */
export type CodexStep = string | { tool: string; input: object; namespace?: string }

/** Scripts the model's part of one turn. Each `yield` gives the result of its call. */
type CodexScript = (prompt: string) => AsyncGenerator<CodexStep, string, string>

interface ResponsesRequest {
  input: { type: string; role?: string; content?: { type: string; text?: string }[]; output?: unknown }[]
}

export async function findCodex(): Promise<string> {
  const vendor = join(await fetchAgent('codex'), 'vendor')
  return join(vendor, readdirSync(vendor)[0] ?? '', 'bin', executable('codex'))
}

/** Like `installAgentAndIdentity`, with the real Codex, which talks to the scripted model at `modelUrl`. */
export async function installCodex(place: Place, modelUrl: string): Promise<void> {
  installAgentAndIdentity(place)
  symlinkSync(await findCodex(), join(place.home, 'bin', 'codex'))
  mkdirSync(join(place.home, '.codex'))
  const config = `model_provider = "scripted"
[model_providers.scripted]
name = "scripted"
base_url = "${modelUrl}/v1"
wire_api = "responses"
env_key = "CODEX_API_KEY"
request_max_retries = 0
stream_max_retries = 0
[analytics]
enabled = false
[features]
plugins = false
`
  writeFileSync(join(place.home, '.codex', 'config.toml'), config)
}

/** Stands in for the model behind Codex: speaks the Responses API, and runs the script anew at every prompt. */
export async function startResponsesServer(script: CodexScript) {
  const requests: (ResponsesRequest & { authorization?: string })[] = []
  let run: ReturnType<CodexScript> | undefined

  async function nextItem({ input }: ResponsesRequest, id: number): Promise<object> {
    const last = input.at(-1)
    if (!run || last?.type !== 'function_call_output') run = script(last?.content?.at(-1)?.text ?? '')
    const result = typeof last?.output === 'string' ? last.output : JSON.stringify(last?.output)
    const { value: step } = await run.next(result).catch((error) => ({ value: `${error}` }))
    if (typeof step === 'string') {
      return { type: 'message', role: 'assistant', content: [{ type: 'output_text', text: step }] }
    }
    const call = {
      call_id: `call_${id}`,
      name: step.tool,
      namespace: step.namespace,
      arguments: JSON.stringify(step.input),
    }
    return { type: 'function_call', ...call }
  }

  const url = await startServer(async (incoming, response) => {
    if (incoming.method !== 'POST' || !incoming.url?.endsWith('/responses')) return response.writeHead(404).end('{}')
    const request = (await json(incoming)) as ResponsesRequest
    const id = requests.push({ ...request, authorization: incoming.headers.authorization })
    const item = await nextItem(request, id)
    // As at OpenAI, the input includes the cached tokens, and the output the reasoning tokens.
    const usage = {
      input_tokens: 1000 * id,
      input_tokens_details: { cached_tokens: 800 * id },
      output_tokens: 100 * id,
      output_tokens_details: { reasoning_tokens: 60 * id },
      total_tokens: 1100 * id,
    }
    const events = [
      { type: 'response.created', response: { id: `resp_${id}` } },
      { type: 'response.output_item.done', output_index: 0, item: { id: `item_${id}`, ...item } },
      { type: 'response.completed', response: { id: `resp_${id}`, usage } },
    ]
    response.writeHead(200, { 'Content-Type': 'text/event-stream' })
    response.end(events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`).join(''))
  })
  return { url, requests }
}
