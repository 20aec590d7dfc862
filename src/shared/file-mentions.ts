// A mention is an "@" at the start of a word, followed by a path in the worktree.

const PATH_CHARACTER = String.raw`[\p{L}\p{M}\p{N}_./-]`

/** Its one group is the whole mention, with the "@". A full stop after the path ends the sentence. */
export const FILE_MENTION_PATTERN = new RegExp(String.raw`(?<=^|\s)(@${PATH_CHARACTER}+)(?<!\.)`, 'gu')

const MENTION_AT_END = new RegExp(String.raw`(?<=^|\s)@(${PATH_CHARACTER}*)$`, 'u')
const MENTION_AT_START = new RegExp(`^@${PATH_CHARACTER}*`, 'u')

/** The distinct paths that a text mentions. */
export function extractFileMentions(text: string): string[] {
  return [...new Set(text.match(FILE_MENTION_PATTERN))].map((mention) => mention.slice(1))
}

/** A mention that is being typed: the position of its "@" and what follows it up to the caret. */
export interface OpenMention {
  at: number
  filter: string
}

export function findOpenMention(text: string, caret: number): OpenMention | undefined {
  const match = MENTION_AT_END.exec(text.slice(0, caret))
  return match ? { at: match.index, filter: match[1] ?? '' } : undefined
}

/** Replaces the whole mention at `at`, also its part behind the caret. */
export function insertMention(text: string, at: number, path: string): { text: string; caret: number } {
  const before = `${text.slice(0, at)}@${path}`
  return { text: before + text.slice(at).replace(MENTION_AT_START, ''), caret: before.length }
}
