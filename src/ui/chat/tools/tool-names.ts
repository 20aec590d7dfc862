const MCP_TOOL_PREFIX = 'mcp__'
/** Tool names of runtimes that register one MCP server per tab: `<server>_tab_<tab id>_<tool>`. */
const TAB_TOOL_PATTERN = /^(\w+?)_tab_[^_]+_(.+)$/
const OWN_MCP_SERVERS = new Set(['havrindel'])
const EDIT_TOOL_NAMES = new Set(['edit', 'write', 'patch', 'apply_patch', 'notebookedit'])

/** The tool's name without its server. */
export function baseToolName(name: string): string {
  return splitServerTool(name)?.tool ?? name
}

export function isEditTool(name: string): boolean {
  return EDIT_TOOL_NAMES.has(baseToolName(name).toLowerCase())
}

/** "mcp__github__create_issue" reads "Create Issue (github)". Ivra's own server is never named. */
export function toolDisplayName(name: string): string {
  const parts = splitServerTool(name) ?? splitLowerCaseName(name)
  if (!parts) return /[A-Z_]/.test(name) ? name : capitalize(name)
  const { server, tool } = parts
  const title = titleCaseToolName(tool)
  return server === undefined || OWN_MCP_SERVERS.has(server) ? title : `${title} (${server})`
}

interface ServerTool {
  server?: string
  tool: string
}

function splitServerTool(name: string): ServerTool | undefined {
  if (name.startsWith(MCP_TOOL_PREFIX)) {
    const rest = name.slice(MCP_TOOL_PREFIX.length)
    const end = rest.indexOf('__')
    return end < 0 ? { tool: rest } : { server: serverBaseName(rest.slice(0, end)), tool: rest.slice(end + 2) }
  }
  const [, server, tool] = TAB_TOOL_PATTERN.exec(name) ?? []
  return tool ? { server, tool } : undefined
}

/** OpenCode joins server and tool with one underscore. */
function splitLowerCaseName(name: string): ServerTool | undefined {
  const [, server, tool] = /^([^_A-Z]{3,})_([^A-Z]+)$/.exec(name) ?? []
  return tool ? { server, tool } : undefined
}

const serverBaseName = (server: string) => server.split('_tab_', 1)[0]
const titleCaseToolName = (text: string) => text.split('_').filter(Boolean).map(capitalize).join(' ')
const capitalize = (word: string) => word.charAt(0).toUpperCase() + word.slice(1)
