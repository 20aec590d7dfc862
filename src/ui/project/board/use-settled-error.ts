import { useState } from 'react'
import { useBoardStore } from './board-store'

/** Why the last fetch failed, also during the next one: a notice of it must not flicker every minute. */
export function useSettledBoardError(): string | null {
  const error = useBoardStore((board) => board.error)
  const isLoading = useBoardStore((board) => board.loading)
  const [settled, setSettled] = useState(error)
  if (!isLoading && settled !== error) setSettled(error)
  return settled
}
