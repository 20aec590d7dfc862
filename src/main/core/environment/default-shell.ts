export function resolveDefaultShell(): string {
  const { SHELL, ComSpec } = process.env
  return SHELL || (process.platform === 'win32' ? ComSpec || 'powershell.exe' : '/bin/sh')
}
