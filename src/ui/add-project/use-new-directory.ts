import { useCallback, useEffect, useState } from 'react'
import { directoryExists } from './projects'
import { useSubmission } from './use-submission'

/** A submission that creates a directory at `path`, and is refused when that exists. An empty path skips the check. */
export function useNewDirectory(path: string, onFailure: (message: string) => void) {
  const { busy, submit } = useSubmission(onFailure)
  const [answers, setAnswers] = useState<Record<string, boolean>>({})
  const asked = busy ? '' : path

  const check = useCallback(async () => {
    const exists = asked !== '' && (await directoryExists(asked))
    setAnswers((known) => ({ ...known, [asked]: exists }))
    return exists
  }, [asked])
  useEffect(() => void check().catch(() => {}), [check])

  return {
    busy,
    isTaken: answers[asked] === true,
    submit: (work: () => Promise<void>) =>
      submit(async () => {
        // The last answer may be old, or may not have come yet.
        if (!(await check())) await work()
      }),
  }
}
