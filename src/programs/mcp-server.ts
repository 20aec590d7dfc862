// The MCP server for agents on the host. It talks to the agent over stdio and forwards tool calls to Ivra's socket.
import { answerMcpMessage, isJsonRpcRequest, ofRun } from '@shared/agent-tools/mcp-messages'
import { NdjsonDecoder } from '@shared/ndjson-decoder'
import { IvraConnection } from './ivra-connection'

// Replaces the file's name in the list of processes, where an agent's "pkill -f server" would find it. OpenCode does not
// start it again, so its agents would lose Ivra's tools.
process.title = 'ivra-tools'

const { HAVRINDEL_SOCKET: socketPath, TAB_ID: tabId, IVRA_RUN_ID: runId } = process.env
const ivra = new IvraConnection(socketPath || 'missing.sock')

const messages = new NdjsonDecoder()
messages.onMessage((message) => void answer(message))
process.stdin.on('data', (bytes) => messages.feed(bytes))
process.stdin.on('end', () => ivra.close())
process.stdout.on('error', () => process.exit()) // The agent is gone.

async function answer(message: unknown): Promise<void> {
  const connected = await ivra.open()
  ivra.log('in', message)
  if (!isJsonRpcRequest(message)) return

  // An agent that the user has started by hand in a terminal has no tab. Its directory tells Ivra the project.
  const callBridge = ofRun(
    (method, params) => ivra.call(method, tabId ? params : { ...params, started_in: process.cwd() }),
    runId,
  )
  const reply = await answerMcpMessage(message, { callBridge, connected, tabId })
  if (!reply) return
  ivra.log('out', reply)
  process.stdout.write(`${JSON.stringify(reply)}\n`)
}
