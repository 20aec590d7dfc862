import { posix } from 'node:path'
import { listProjectFolder, readProjectFile } from '@main/core/files/project-file'

const CLAUDE_FILES = ['CLAUDE.md', '.claude/CLAUDE.md', 'CLAUDE.local.md']
const RULES_FOLDER = '.claude/rules'
const IMPORT_DEPTH = 5
/** Linux refuses to start a program with an argument of 128 KB, which also holds the role's prompt. */
const MAX_LENGTH = 60_000

/**
 * The project's instructions, for an agent program that is kept from reading the project's configuration and then leaves
 * these out too. Files outside the project are not read, whatever an import names.
 */
export function readProjectInstructions(directory: string, runtime: 'claude' | 'opencode'): string {
  const files = runtime === 'claude' ? [...CLAUDE_FILES, ...listRules(directory)] : [firstOf(directory, 'AGENTS.md')]
  const texts = new Map<string, string>()
  for (const file of files) collect(directory, file, texts, runtime === 'claude' ? IMPORT_DEPTH : 0)
  const parts = [...texts].map(([file, text]) => `Contents of ${file} (instructions of this project):\n\n${text}`)
  return parts.join('\n\n').slice(0, MAX_LENGTH)
}

function collect(directory: string, file: string, texts: Map<string, string>, depth: number): void {
  const text = texts.has(file) ? undefined : readText(directory, file)
  if (!text) return
  texts.set(file, text.trim())
  if (depth === 0) return
  for (const path of importsIn(text)) collect(directory, posix.join(posix.dirname(file), path), texts, depth - 1)
}

/** Claude Code replaces `@docs/style.md` by that file, except in code. Only documents: an import can name any file. */
function importsIn(text: string): string[] {
  const prose = text.replace(/^ *(```|~~~)[\s\S]*?^ *\1|`[^`\n]*`/gm, '')
  return [...prose.matchAll(/(?:^|\s)@([^\s@~/][^\s@]*\.(?:md|mdx|txt))\b/g)].map(([, path = '']) => path)
}

/** Rules for certain paths only would need Claude Code's own look at each file. */
function listRules(directory: string): string[] {
  try {
    return listProjectFolder(directory, RULES_FOLDER)
      .filter((name) => name.endsWith('.md'))
      .map((name) => `${RULES_FOLDER}/${name}`)
      .filter((file) => !/^---\n[\s\S]*?^paths:/m.test(readText(directory, file) ?? ''))
  } catch {
    return []
  }
}

/** OpenCode reads CLAUDE.md where there is no AGENTS.md. */
const firstOf = (directory: string, file: string) => (readText(directory, file) ? file : 'CLAUDE.md')

function readText(directory: string, file: string): string | undefined {
  try {
    return readProjectFile(directory, file)
  } catch {
    return undefined
  }
}
