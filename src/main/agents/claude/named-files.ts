import { stat } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import type { PermissionUpdate } from '@anthropic-ai/claude-agent-sdk/core'
import { realPathNow } from '@main/core/files/path-exists'
import { subfolderOf } from '../isolation/isolation'
import { toRulePath } from './allow-rules'

interface ToolCall {
  input: Record<string, unknown>
  suggestions?: PermissionUpdate[]
  /** The path that Claude Code asks about. The command may have it in another form, such as a relative one. */
  blockedPath?: string
}

/**
 * To copy one file, Claude Code suggests to allow edits in its whole directory. Where that includes the project's own
 * directory, in which the user works, this allows only the files that the call names. Undefined when it names none.
 */
export async function allowNamedFiles(
  { input, suggestions, blockedPath }: ToolCall,
  projectDirectory = '',
): Promise<PermissionUpdate[] | undefined> {
  const directories = suggestions?.flatMap((one) => (one.type === 'addDirectories' ? one.directories : [])) ?? []
  const [project = '', ...places] = await Promise.all([projectDirectory, ...directories].map(realPathNow))
  if (!project || !places.some((place) => isWithin(place, project) || isWithin(project, place))) return suggestions

  const named = [blockedPath, input.file_path, input.notebook_path, ...wordsOf(input.command)].map(String)
  const paths = [...new Set(named)].filter(
    (path) => isAbsolute(path) && directories.some((directory) => isWithin(path, directory)),
  )
  const areFiles = await Promise.all(paths.map(isFile))
  const files = paths.filter((_, index) => areFiles[index])
  if (files.length === 0) return undefined
  const rules = files.map((path) => ({ toolName: 'Edit', ruleContent: toRulePath(path) }))
  return [
    ...(suggestions ?? []).filter(({ type }) => type !== 'addDirectories'),
    { type: 'addRules', rules, behavior: 'allow', destination: 'session' },
  ]
}

const isWithin = (path: string, folder: string) => subfolderOf(folder, path) !== undefined

/** The words of a shell command, without their quotes. */
const wordsOf = (command: unknown = '') =>
  Array.from(
    `${command}`.matchAll(/"([^"]*)"|'([^']*)'|[^\s"';&|<>()]+/g),
    ([word, ...quoted]) => quoted.find((text) => text !== undefined) ?? word,
  )

/** Also true for one that the call creates. A rule for a directory, or with a wildcard, would hold for other files too. */
async function isFile(path: string): Promise<boolean> {
  const found = await stat(path).catch(() => undefined)
  return !found?.isDirectory() && !/[*?[]/.test(path)
}
