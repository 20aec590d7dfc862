import type { BoardItem } from '@shared/issues'
import type { QueueGroup } from '@ui/project'
import type { BlockerEdges } from './epic-blockers-store'

export const EPIC_SECTIONS = [
  { key: 'worker', name: 'To Do' },
  { key: 'in_progress', name: 'Work in Progress' },
  { key: 'reviewer', name: 'AI Review' },
  { key: 'done', name: 'Done' },
] as const

type Section = (typeof EPIC_SECTIONS)[number]['key']

export type SubIssue = Pick<BoardItem, 'number' | 'key' | 'title'> & { section: Section }

const EPIC_STATUS_SECTIONS = new Map<string, Section>([
  ['In Progress', 'in_progress'],
  ['AI Review', 'reviewer'],
  ['Ready for Review', 'done'],
  ['Done', 'done'],
])

/** The board's own columns come first. An issue that waits for a human counts as done. */
export function sectionOf(status: string, groups: QueueGroup[]): Section {
  const key = groups.find(({ statusNames }) => statusNames.includes(status))?.key
  return key === 'human-review' ? 'done' : (key ?? EPIC_STATUS_SECTIONS.get(status) ?? 'worker')
}

export const keyOf = ({ key, number }: SubIssue) => key || String(number)

/** Mermaid text with an arrow from each blocker to what it blocks. A node's id is "issue<number>", its class its section. */
export function buildEpicGraph(children: SubIssue[], edges: BlockerEdges): string {
  const numbers = new Set(children.map(({ number }) => number))
  const nodes = children.map(
    (child) => `issue${child.number}["${escapeMermaidLabel(`${keyOf(child)} ${child.title}`)}"]:::${child.section}`,
  )
  const arrows = [...edges].flatMap(([blocked, blockers]) =>
    blockers.filter((one) => numbers.has(one) && numbers.has(blocked)).map((one) => `issue${one} --> issue${blocked}`),
  )
  return ['graph LR', ...nodes, ...arrows].join('\n    ')
}

const ENTITIES: Record<string, string> = { '"': 'quot', '<': 'lt', '>': 'gt', '&': 'amp' }

/** Besides markup, Mermaid reads "#…;" as an entity, "%%" as a directive, "$$" as a formula, and some Markdown. */
function escapeMermaidLabel(text: string): string {
  return text
    .replace(/[[\]]/g, '')
    .replace(/\s+/g, ' ')
    .replace(/["<>&#%$`*\\]/g, (character) => `#${ENTITIES[character] ?? character.charCodeAt(0)};`)
}
