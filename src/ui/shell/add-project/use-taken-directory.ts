import { useCallback, useEffect, useState } from 'react'
import { directoryExists } from './projects'

/** Follows whether something exists already at a place where a new directory shall be made; empty for none. */
export function useTakenDirectory(path: string) {
  const [answers, setAnswers] = useState<Record<string, boolean>>({})

  /** Asks again: the last answer may be old, or may not have come yet. */
  const check = useCallback(async () => {
    const exists = path !== '' && (await directoryExists(path))
    setAnswers((known) => ({ ...known, [path]: exists }))
    return exists
  }, [path])

  useEffect(() => void check().catch(() => {}), [check])
  return { isTaken: answers[path] === true, check }
}
