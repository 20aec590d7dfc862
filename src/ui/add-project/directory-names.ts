/** "My Shop!!" becomes "my-shop". */
export function slugifyDirectoryName(name: string): string {
  return name
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
}

/** Adds a name to a directory of whichever system. */
export function joinPathSegment(directory: string, name: string): string {
  const separator = directory.includes('\\') ? '\\' : '/'
  return directory.endsWith(separator) ? directory + name : directory + separator + name
}

/** The directory that `git clone` makes for an address. */
export function repositoryNameOf(url: string): string {
  return (
    url
      .trim()
      .replace(/\.git$/, '')
      .split('/')
      .at(-1) || 'repo'
  )
}

/** The directory that is meant by a typed path; one that does not begin at the root begins at home. */
export function resolveTypedDirectory(typed: string, home: string): string {
  const path = typed.trim().replace(/(?<=[^/\\:])[/\\]+$/, '')
  const isAbsolute = /^([/\\]|[a-z]:)/i.test(path)
  if (isAbsolute || path === '' || home === '') return path
  const below = path.replace(/^~([/\\]|$)/, '')
  return below ? joinPathSegment(home, below) : home
}
