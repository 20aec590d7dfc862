import { isObject } from '../json-object'

const MOST_BYTES = 50_000
const MOST_LINES = 2000

const CUT = '[shortened]'
/** What a list is read for. The rest is in the answer about the single issue or pull request. */
const MAIN_FIELDS = ['number', 'title', 'body', 'state', 'head', 'base', 'isFork', 'isFromOutsider']
/** What remains of a list that is too long even so. */
const FEWEST_FIELDS = ['number', 'title', 'head', 'isFromOutsider']

/** Agents write a longer answer to a file. Claude Code's limit is 50,000 characters, OpenCode's 50 KiB and 2000 lines. */
export function isShownWhole(text: string): boolean {
  return new TextEncoder().encode(text).length <= MOST_BYTES && text.split('\n').length <= MOST_LINES
}

/** Shortens a list of issues or pull requests that is too long for an agent, as little as possible. */
export function shortenList(value: unknown): unknown {
  if (!isTitledList(value) || fits(value)) return value
  const withFirstLines = value.map((entry) => ({ ...entry, body: firstLineOf(entry.body) }))
  if (fits(withFirstLines)) return withFirstLines
  const withMainFields = pickFields(withFirstLines, MAIN_FIELDS)
  if (fits(withMainFields)) return withMainFields
  const withoutBodies = withMainFields.map(({ body, ...entry }) => entry)
  return fits(withoutBodies) ? withoutBodies : newestThatFit(pickFields(value, FEWEST_FIELDS))
}

function pickFields(entries: object[], names: string[]): Record<string, unknown>[] {
  return entries.map((entry) => Object.fromEntries(Object.entries(entry).filter(([name]) => names.includes(name))))
}

function newestThatFit(entries: Record<string, unknown>[]): unknown[] {
  if (fits(entries)) return entries
  const newestFirst = entries.toSorted((a, b) => Number(b.number) - Number(a.number))
  const first = (count: number) => [...newestFirst.slice(0, count), noteAbout(entries.length - count)]
  let [fitting, tooMany] = [0, entries.length]
  while (tooMany - fitting > 1) {
    const count = Math.floor((fitting + tooMany) / 2)
    if (fits(first(count))) fitting = count
    else tooMany = count
  }
  return first(fitting)
}

const noteAbout = (leftOut: number) =>
  `${leftOut} older ones are left out. \`git log --oneline -i --grep=<word>\` finds what was done for them, and get_issue or get_pr_details reads one by its number.`

/** Comments have no titles: agents need their whole texts. */
function isTitledList(value: unknown): value is { title: string; body: string }[] {
  const isTitled = (entry: unknown) =>
    isObject(entry) && typeof entry.title === 'string' && typeof entry.body === 'string'
  return Array.isArray(value) && value.every(isTitled)
}

function fits(value: unknown): boolean {
  return isShownWhole(JSON.stringify(value, null, 2))
}

/** Headings, pictures and HTML comments say little: many texts begin with "## Description". */
function firstLineOf(body: string): string {
  const text = body.trim()
  const line = text.split(/\r?\n/).find((line) => /^[^#!<\s]/.test(line)) ?? ''
  const start = line.slice(0, 200)
  return start === text ? text : `${start} ${CUT}`.trim()
}
