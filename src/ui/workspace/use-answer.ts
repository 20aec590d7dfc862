import { errorMessageOf } from '@shared/error-message'
import { useEffect, useEffectEvent, useState } from 'react'

/** Asks again whenever `revision` changes. The previous answer stays until the new one arrives; a late one is dropped. */
export function useAnswer<T>(ask: () => Promise<T>, revision: unknown): { value?: T; error?: string } {
  const [answer, setAnswer] = useState({})
  const askNow = useEffectEvent(ask)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the revision is what makes it ask again.
  useEffect(() => {
    let isCurrent = true
    askNow().then(
      (value) => isCurrent && setAnswer({ value }),
      (error) => isCurrent && setAnswer({ error: errorMessageOf(error) }),
    )
    return () => {
      isCurrent = false
    }
  }, [revision])
  return answer
}
