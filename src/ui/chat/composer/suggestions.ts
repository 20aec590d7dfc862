import type { SlashCommand } from '@shared/agent-sessions'

const MENTION_MENU_LIMIT = 50

export interface FileMentionItem {
  path: string
  name: string
  /** With its last "/"; empty at the top. */
  parentDir: string
  isDirectory: boolean
}

/** A mention that is being typed: the position of its "@" and what follows it up to the caret. */
export interface OpenMention {
  at: number
  filter: string
}

export function findOpenMention(text: string, caret: number): OpenMention | undefined {
  const match = /(?<=^|\s)@([\w./-]*)$/.exec(text.slice(0, caret))
  return match ? { at: match.index, filter: match[1] ?? '' } : undefined
}

/** Replaces the whole mention at `at`, also its part behind the caret. */
export function insertMention(text: string, at: number, path: string): { text: string; caret: number } {
  const before = `${text.slice(0, at)}@${path}`
  return { text: before + text.slice(at).replace(/^@[\w./-]*/, ''), caret: before.length }
}

/** Prepares a file listing once, and returns the search that runs at every key press. */
export function createMentionFilter(paths: readonly string[]): (filter: string) => FileMentionItem[] {
  const directories = new Set<string>()
  for (const path of paths) {
    for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1)) {
      const directory = path.slice(0, end)
      if (directories.has(directory)) break
      directories.add(directory)
    }
  }
  return (filter) => {
    const wanted = filter.toLowerCase()
    const items: FileMentionItem[] = []
    for (const path of paths) {
      if (!path.toLowerCase().includes(wanted)) continue
      const nameStart = path.lastIndexOf('/') + 1
      const isDirectory = directories.has(path)
      items.push({ path, name: path.slice(nameStart), parentDir: path.slice(0, nameStart), isDirectory })
      if (items.length === MENTION_MENU_LIMIT) break
    }
    return items
  }
}

export function filterSlashCommands(commands: readonly SlashCommand[], filter: string): SlashCommand[] {
  const wanted = filter.toLowerCase()
  return commands.filter(({ name }) => name.toLowerCase().includes(wanted)).sort((a, b) => a.name.localeCompare(b.name))
}
