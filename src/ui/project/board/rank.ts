import type { BoardItem } from '@shared/issues'

/** The tracker leaves this much room between the cards of a column. */
export const RANK_STEP = 1024

/** The local tracker's sort key. A card that was never moved is ranked by its number. */
export function rankOf({ rank, number }: BoardItem): number {
  return rank ?? number * RANK_STEP
}
