import type { PrDetails } from '@shared/pull-requests'

interface PollOptions {
  onError?(error: unknown): void
  delays?: number[]
  schedule?(run: () => void, delayMs: number): void
}

/** Hosts compute mergeability in the background, so the first answers after a push may lack it. */
export function pollPrDetailsUntilMergeable(
  fetchDetails: () => Promise<PrDetails>,
  onDetails: (details: PrDetails) => void,
  { onError, delays = [2000, 3000, 5000], schedule = setTimeout }: PollOptions = {},
): void {
  async function poll(retries: number) {
    try {
      const details = await fetchDetails()
      onDetails(details)
      if (typeof details.mergeable === 'boolean') return
      const delay = delays[retries]
      if (delay === undefined) onDetails({ ...details, mergeable: false, mergeableState: 'unknown' })
      else schedule(() => void poll(retries + 1), delay)
    } catch (error) {
      console.error('[PR] Failed to fetch PR details:', error)
      onError?.(error)
    }
  }
  void poll(0)
}
