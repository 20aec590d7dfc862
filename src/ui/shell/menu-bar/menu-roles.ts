// The roles that a page can perform itself. The editing ones act on the field that has the focus.
const roles: Record<string, () => unknown> = {
  undo: () => document.execCommand('undo'),
  redo: () => document.execCommand('redo'),
  cut: () => document.execCommand('cut'),
  copy: () => document.execCommand('copy'),
  paste,
  selectAll: () => document.execCommand('selectAll'),
  minimize: () => WindowBridge.windowControls.minimize(),
}

export function isUnsupportedMenuRole(role: string): boolean {
  return !Object.hasOwn(roles, role)
}

export function performMenuRole(role: string): void {
  if (!isUnsupportedMenuRole(role)) roles[role]?.()
}

/** The browser keeps `execCommand('paste')` from pages; inserted text can be undone all the same. */
async function paste() {
  const text = await navigator.clipboard.readText()
  if (text) document.execCommand('insertText', false, text)
}
