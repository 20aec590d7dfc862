/** Names a project after its directory: "my-cool_project" becomes "My Cool Project", "HTMLParser" "Html Parser". */
export function displayNameOf(directory: string): string {
  return lastComponent(directory)
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replace(/([A-Z]+)([A-Z][a-z])/g, '$1 $2')
    .split(/[\s_-]+/)
    .map((word) => word.slice(0, 1).toUpperCase() + word.slice(1).toLowerCase())
    .join(' ')
    .trim()
}

/** The name of a file or folder, whatever system wrote its path; empty for a root. */
export function lastComponent(path: string): string {
  return path.split(/[/\\]/).findLast((component) => component !== '') ?? ''
}
