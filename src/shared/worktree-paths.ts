// Paths as agents report them, on any platform: with drive letters and with both separators.

function isAbsolutePath(path: string): boolean {
  return /^([a-z]:)?[\\/]/i.test(path)
}

export function baseName(path: string): string {
  return components(path).at(-1) ?? ''
}

/** The path below the worktree with "/" as git writes it, or undefined when it lies outside. */
export function pathInWorktree(path: string, worktreePath: string): string | undefined {
  const file = components(resolveInWorktree(path, worktreePath))
  const root = components(worktreePath)
  const ignoresCase = /^([a-z]:|\\\\)/i.test(worktreePath)
  const fold = (name = '') => (ignoresCase ? name.toLowerCase() : name)
  const isInside = file.length > root.length && root.every((name, index) => fold(name) === fold(file[index]))
  return isInside ? file.slice(root.length).join('/') : undefined
}

/** Like `pathInWorktree`, but any other path is returned unchanged. */
export function relativeToWorktree(path: string, worktreePath: string | undefined): string {
  return (worktreePath && pathInWorktree(path, worktreePath)) || path
}

/** An absolute path is returned unchanged. */
export function resolveInWorktree(path: string, worktreePath: string): string {
  return isAbsolutePath(path) ? path : `${worktreePath.replace(/[\\/]$/, '')}/${path}`
}

function components(path: string): string[] {
  const names: string[] = []
  for (const name of path.split(/[\\/]/)) {
    if (name === '..') names.pop()
    else if (name && name !== '.') names.push(name)
  }
  return names
}
