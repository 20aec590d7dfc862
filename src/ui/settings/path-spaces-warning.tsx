import { Banner } from '@ui/shell'

/** Shown wherever a directory for agents is chosen. */
export function PathSpacesWarning({ path }: { path: string }) {
  if (!path.includes(' ')) return null
  return (
    <Banner tone="warning">
      This path contains spaces, which may cause issues with Claude Code — bash commands may fail, the VS Code extension
      may hang, /memory may break, and MCP servers may not connect. Consider using a path without spaces, or create a
      symlink from a space-free location.
    </Banner>
  )
}
