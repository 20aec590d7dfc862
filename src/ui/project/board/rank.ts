import type { BoardItem } from '@shared/issues'

/** The tracker leaves this much room between the cards of a column. */
export const RANK_STEP = 1024

/** By which the local tracker orders its cards, those that were never moved among them. */
export function rankOf({ rank, number }: BoardItem): number {
  return rank ?? number * RANK_STEP
}
