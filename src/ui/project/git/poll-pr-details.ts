import { isFinished, type PrDetails } from '@shared/pull-requests'

const RETRY_DELAYS_MS = [2000, 3000, 5000]

/** Hosts compute mergeability in the background, so the first answers after a push may lack it. */
export function pollPrDetailsUntilMergeable(
  fetchDetails: () => Promise<PrDetails>,
  onDetails: (details: PrDetails) => void,
  onError: (error: unknown) => void,
): void {
  async function poll(retries: number) {
    try {
      const details = await fetchDetails()
      onDetails(details)
      if (details.mergeable !== null || isFinished(details)) return
      const delay = RETRY_DELAYS_MS[retries]
      if (delay === undefined) onDetails({ ...details, mergeable: false, mergeableState: 'unknown' })
      else setTimeout(() => void poll(retries + 1), delay)
    } catch (error) {
      console.error('[PR] Failed to fetch PR details:', error)
      onError(error)
    }
  }
  void poll(0)
}
