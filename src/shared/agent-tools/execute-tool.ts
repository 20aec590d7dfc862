/*
 * Finds the tool an agent has named, runs it and turns the outcome into a result. Most of the work
 * lies in the two routes: a tool with `dispatch` has its arguments checked and then handles its
 * bridge calls and announcements itself, while for the others one bridge method gets the arguments
 * unchanged. After such a call `announceChanges` tells the windows, unless the bridge has refused
 * it.
 */
import { errorMessageOf } from '../error-message'
import { checkSchema } from './check-schema'
import { announce, failure, showStatus, success, type ToolCallContext, type ToolResult } from './tool-call'
import { agentTools, type McpToolDefinition, statusMessage } from './tool-table'

type Fields = Record<string, unknown>

/** Runs one call of an agent. Whatever goes wrong becomes a result that tells the agent. */
export async function executeMcpTool(name: string, args: Fields, context: ToolCallContext): Promise<ToolResult> {
  const tool = agentTools.find((candidate) => candidate.name === name)
  if (!tool) return failure(`Unknown tool: ${name}`)
  if (!context.connected) return failure('Error: Not connected to Havrindel. Please ensure the app is running.')
  try {
    if ('dispatch' in tool.routing) {
      // Its calls have other arguments, and the first ones may succeed before one is refused.
      checkSchema(tool.inputSchema, args)
      return await tool.routing.dispatch(args, context)
    }
    const result = await context.callBridge(tool.routing.bridgeMethod, args)
    const { __mcpToolError: refusal } = asFields(result)
    if (typeof refusal === 'string') return failure(refusal)
    // Comes before the announcements: if the answer cannot be turned into JSON, this throws and
    // the windows hear nothing.
    const answer = success(result)
    announceChanges(tool, args, asFields(result), context)
    return answer
  } catch (error) {
    return failure(`Error: ${errorMessageOf(error)}`)
  }
}

/** Tells the windows what a successful call has changed. */
function announceChanges(
  { name, inputSchema }: McpToolDefinition,
  args: Fields,
  result: Fields,
  context: ToolCallContext,
) {
  // Compares the schema object itself, not its content: a tool that describes its own
  // `status_message` shows no status here.
  if (inputSchema.properties?.status_message === statusMessage) showStatus(context, args.tab_id, args.status_message)
  const { tabId } = context
  if (!tabId) return

  if ((name === 'create_issue' || name === 'quick_create_issue') && typeof result.number === 'number') {
    announce(context, 'associateIssue', { tab_id: tabId, number: result.number, title: args.title ?? '' })
  }
  const pullRequest = {
    create_pr: args.draft !== true && { number: result.number, url: result.url },
    edit_pr: { number: args.pr_number, url: args.url, was_read: true },
    get_pr_details: { number: args.pr_number, url: result.url, was_read: true, head: result.headRefName },
  }[name]
  // A draft leaves `false` here and a tool outside the table undefined; neither is announced.
  if (pullRequest && typeof pullRequest.number === 'number') {
    announce(context, 'associatePr', { tab_id: tabId, ...pullRequest, url: pullRequest.url ?? '' })
  }
}

function asFields(value: unknown): Fields {
  // Lets callers read fields of any answer: undefined, null or a text simply has none.
  return typeof value === 'object' && value !== null ? (value as Fields) : {}
}
