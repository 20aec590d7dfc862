import { baseToolName, toolDisplayName } from './tool-names'

type ToolInput = Record<string, unknown>
type Summarize = (input: ToolInput) => string

const byField =
  (field: string, present: (value: unknown) => string, absent: string): Summarize =>
  (input) =>
    input[field] ? present(input[field]) : absent

const edit = byField('file_path', (path) => `Edit ${path}`, 'Edit file')
const task = byField('description', (description) => `Task: ${description}`, 'Spawn agent')

/** By the tool's base name in lower case. */
const SUMMARIES = new Map<string, Summarize>([
  ['read', byField('file_path', (path) => `Read ${path}`, 'Read file')],
  ['write', byField('file_path', (path) => `Write ${path}`, 'Write file')],
  ['edit', edit],
  ['patch', edit],
  ['apply_patch', edit],
  ['bash', ({ command }) => (typeof command === 'string' ? cut(command, 60) : 'Run command')],
  ['glob', byField('pattern', (pattern) => `Glob ${pattern}`, 'Search files')],
  ['grep', byField('pattern', (pattern) => `Grep ${pattern}`, 'Search content')],
  ['webfetch', byField('url', (url) => `Fetch ${url}`, 'Fetch URL')],
  ['websearch', byField('query', (query) => `Search "${query}"`, 'Web search')],
  ['task', task],
  ['agent', task],
  ['askuserquestion', ({ questions }) => (Array.isArray(questions) ? String(questions[0]?.question ?? '') : '')],
  ['notebookedit', byField('notebook_path', (path) => `Edit notebook ${path}`, 'Edit notebook')],
])

/** One line that says what a call does. */
export function toolCallSummary(name: string, input: ToolInput): string {
  const summarize = SUMMARIES.get(baseToolName(name).toLowerCase())
  if (summarize) return summarize(input)
  const text = Object.values(input).find((value) => typeof value === 'string' && value !== '')
  return typeof text === 'string' ? cut(text, 50) : toolDisplayName(name)
}

export function formatToolInput(input: ToolInput): string {
  const lines = Object.entries(input).map(
    ([key, value]) => `${key}: ${typeof value === 'string' ? cut(value, 500) : JSON.stringify(value, null, 2)}`,
  )
  return lines.length > 0 ? lines.join('\n') : '(no input)'
}

export function formatToolDuration(milliseconds: number): string {
  if (milliseconds < 1000) return `${Math.round(milliseconds)}ms`
  if (milliseconds < 60_000) return `${(milliseconds / 1000).toFixed(1)}s`
  const seconds = Math.round(milliseconds / 1000)
  return `${Math.floor(seconds / 60)}m ${seconds % 60}s`
}

/** A terminal's colour and cursor codes, and the tags that Claude Code puts around an error for the model. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: terminal codes begin with the escape character.
const RESULT_MARKUP = /\x1b\[[\d;?]*[A-Za-z]|^<tool_use_error>|<\/tool_use_error>$/g

export const formatToolResult = (text: string) => cut(text.replace(RESULT_MARKUP, ''), 2000)

const cut = (text: string, longest: number) => (text.length > longest ? `${text.slice(0, longest - 3)}...` : text)
