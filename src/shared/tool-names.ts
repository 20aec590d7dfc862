const PATCH_TOOL_NAMES = ['patch', 'apply_patch']

/** OpenCode's names for requests that do not explain themselves. */
const REQUEST_TITLES = new Map([
  ['external_directory', 'Path outside the project'],
  ['doom_loop', 'Repeated tool call'],
])

/** The name of a permission request for the user. OpenCode's own names are in lower case. */
export function titleOfToolRequest(toolName: string): string {
  const title = /^[a-z]+$/.test(toolName) ? toolName.charAt(0).toUpperCase() + toolName.slice(1) : toolName
  return REQUEST_TITLES.get(toolName) ?? title
}

/** Agents put the name of the MCP server in front. */
export function isArtifactTool(name: string): boolean {
  return name === 'compose_artifact' || name.endsWith('_compose_artifact')
}

export function isPatchTool(name: string): boolean {
  return PATCH_TOOL_NAMES.includes(stripMcpPrefix(name))
}

/** Tools whose input can be shown as a change to one file. */
export function isFileEditTool(name: string): boolean {
  return /^(edit|write)$/i.test(stripMcpPrefix(name)) || isPatchTool(name)
}

export function isFileWritingTool(name: string): boolean {
  return /^(multiedit|notebookedit)$/i.test(stripMcpPrefix(name)) || isFileEditTool(name)
}

export function stripMcpPrefix(name: string): string {
  return name.replace(/^mcp__[^_]+__/, '')
}
