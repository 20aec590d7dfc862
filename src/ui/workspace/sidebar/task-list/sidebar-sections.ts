import type { BoardCard, GroupedCards, QueueGroup, QueueGroupKey } from '@ui/project'

const SIDEBAR_TO_DO_ROWS = 3
const SIDEBAR_IN_PROGRESS_ISSUE_ROWS = 3

const MOST_UNWINDOWED_ROWS = 30

export interface SidebarSection {
  group: QueueGroup
  /** All cards of the column. */
  cards: BoardCard[]
  /** Those that the sidebar has room for, in its order. */
  shown: BoardCard[]
}

/** The board's columns, shortened so that the agents stay in sight. */
export function buildSidebarSections(
  groups: QueueGroup[],
  grouped: GroupedCards,
  isReversed: boolean,
): SidebarSection[] {
  const sections = groups
    .filter(({ key }) => key !== 'done')
    .map((group) => {
      const cards = (grouped[group.key] ?? []).filter((card) => !isShownByTab(card, group.key))
      return { group, cards, shown: shownCards(group.key, cards) }
    })
  return isReversed ? sections.reverse() : sections
}

/**
 * Gathers each long run of issues into a list, of which only the visible part is drawn. Agents' rows are always drawn:
 * keyboard navigation between tabs goes by them.
 */
export function gatherLongRuns(cards: BoardCard[]): (BoardCard | BoardCard[])[] {
  const runs: BoardCard[][] = []
  for (const card of cards) {
    const last = runs.at(-1)
    if (card.kind === 'issue' && last?.[0]?.kind === 'issue') last.push(card)
    else runs.push([card])
  }
  return runs.flatMap<BoardCard | BoardCard[]>((run) => (run.length > MOST_UNWINDOWED_ROWS ? [run] : run))
}

/** The row of the pairing session stands for the issue of its pull request, which usually has the same name. */
const isShownByTab = (card: BoardCard, key: QueueGroupKey) =>
  key === 'in_progress' && card.kind === 'issue' && card.isPaired

function shownCards(key: QueueGroupKey, cards: BoardCard[]): BoardCard[] {
  if (key === 'worker') return cards.slice(0, SIDEBAR_TO_DO_ROWS)
  if (key !== 'in_progress') return cards
  const ofKind = (...kinds: BoardCard['kind'][]) => cards.filter(({ kind }) => kinds.includes(kind))
  return [
    ...ofKind('ephemeral'),
    ...ofKind('epic', 'issue').slice(0, SIDEBAR_IN_PROGRESS_ISSUE_ROWS),
    ...ofKind('combined', 'agent-idle'),
  ]
}
