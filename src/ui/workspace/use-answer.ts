import { errorMessageOf } from '@shared/error-message'
import { useEffect, useEffectEvent, useRef, useState } from 'react'

/**
 * Asks again whenever `revision` changes, one question at a time: what changes during a question leads to one more. The
 * previous answer stays until the next one arrives.
 */
export function useAnswer<T>(ask: () => Promise<T>, revision: unknown): { value?: T; error?: string } {
  const [answer, setAnswer] = useState({})
  const askNow = useEffectEvent(ask)
  const questions = useRef(Promise.resolve())
  // biome-ignore lint/correctness/useExhaustiveDependencies: the revision is what makes it ask again.
  useEffect(() => {
    let isLatest = true
    questions.current = questions.current.then(async () => {
      if (!isLatest) return
      setAnswer(
        await askNow().then(
          (value) => ({ value }),
          (error) => ({ error: errorMessageOf(error) }),
        ),
      )
    })
    return () => {
      isLatest = false
    }
  }, [revision])
  return answer
}
