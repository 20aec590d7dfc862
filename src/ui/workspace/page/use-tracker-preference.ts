import { useEffect, useRef } from 'react'
import { useSearchParams } from 'react-router'
import { connectTracker } from '../actions/connect-tracker'

/** Starts connecting the tracker that was chosen when the project was added, once `isReady`. */
export function useTrackerPreference(isReady: boolean): void {
  const [query, setQuery] = useSearchParams()
  const tracker = query.get('trackerPreference')
  const isUsed = useRef(false)
  useEffect(() => {
    if (!tracker || !isReady || isUsed.current) return
    isUsed.current = true
    // Left in the address, it would start the command again after a reload.
    setQuery({}, { replace: true })
    void connectTracker(tracker)
  }, [tracker, isReady, setQuery])
}
