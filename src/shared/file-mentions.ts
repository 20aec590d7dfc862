// A mention is an "@" at the start of a word, followed by a path in the worktree. Quotes allow a path any character.

/** Frameworks also name files `[slug]/page.tsx`, `(shop)/+page.svelte` or `$id.tsx`. */
const PATH_CHARACTER = String.raw`[\p{L}\p{M}\p{N}_./+$@~-]`
/** Brackets only in pairs, since a mention can itself stand in brackets. */
const PATH = String.raw`(?:${PATH_CHARACTER}|\[[^[\]\s]*\]|\([^()\s]*\))`

/** Its one group is the whole mention, with the "@". A full stop after the path ends the sentence. */
export const FILE_MENTION_PATTERN = new RegExp(String.raw`(?<=^|\s)(@"[^"\n]+"|@${PATH}+(?<!\.))`, 'gu')

const MENTION_AT_END = new RegExp(String.raw`(?<=^|\s)@((?:${PATH_CHARACTER}|[[\]()])*)$`, 'u')
const PATH_AT_START = new RegExp(`^${PATH}*`, 'u')
const PLAIN_PATH = new RegExp(String.raw`^${PATH}+(?<!\.)$`, 'u')

/**
 * For texts that the user has not written: Claude Code puts any file that a message mentions into it, unasked. Agents
 * read the escape as an "@".
 */
export function withoutFileMentions(text: string): string {
  return text.replace(/(?<=^|\s)@/g, String.raw`\u0040`)
}

/** The distinct paths that a text mentions. */
export function extractFileMentions(text: string): string[] {
  return [...new Set(text.match(FILE_MENTION_PATTERN))].map((mention) => mention.slice(1).replaceAll('"', ''))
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

/** Replaces the whole mention, also its part behind the caret. */
export function insertMention(
  text: string,
  { at, filter }: OpenMention,
  path: string,
): { text: string; caret: number } {
  const before = `${text.slice(0, at)}@${PLAIN_PATH.test(path) ? path : `"${path}"`}`
  return { text: before + text.slice(at + 1 + filter.length).replace(PATH_AT_START, ''), caret: before.length }
}
