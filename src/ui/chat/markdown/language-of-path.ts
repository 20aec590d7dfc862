const EXTENSIONS_BY_LANGUAGE = {
  typescript: 'ts tsx',
  javascript: 'js jsx',
  python: 'py',
  rust: 'rs',
  go: 'go',
  css: 'css',
  json: 'json',
  markdown: 'md',
  yaml: 'yml yaml',
  bash: 'sh bash zsh',
  sql: 'sql',
  xml: 'xml html',
  java: 'java',
  ruby: 'rb',
  php: 'php',
  swift: 'swift',
  kotlin: 'kt',
  c: 'c h',
  cpp: 'cpp hpp',
  csharp: 'cs',
  scss: 'scss',
  less: 'less',
  lua: 'lua',
  r: 'r',
  perl: 'pl',
  makefile: 'makefile',
  dockerfile: 'dockerfile',
  protobuf: 'proto',
  graphql: 'graphql gql',
  ini: 'toml ini',
  diff: 'diff patch',
}

const LANGUAGE_BY_EXTENSION = new Map(
  Object.entries(EXTENSIONS_BY_LANGUAGE).flatMap(([language, extensions]) =>
    extensions.split(' ').map((extension) => [extension, language]),
  ),
)

/** The highlighter's name for the language of a file. */
export function languageOfPath(path: string): string | undefined {
  const name = path.split(/[/\\]/).at(-1)?.toLowerCase() ?? ''
  if (name === 'makefile' || name === 'dockerfile') return name
  const dot = name.lastIndexOf('.')
  return dot > 0 ? LANGUAGE_BY_EXTENSION.get(name.slice(dot + 1)) : undefined
}
