const PATCH_TOOL_NAMES = ['patch', 'apply_patch']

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
