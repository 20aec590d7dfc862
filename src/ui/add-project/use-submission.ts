import { errorMessageOf } from '@shared/error-message'
import { useState } from 'react'

/** Runs what a form was filled in for, and hands the text of a failure to `onFailure`. */
export function useSubmission(onFailure: (message: string) => void) {
  const [busy, setBusy] = useState(false)

  async function submit(work: () => Promise<void>) {
    setBusy(true)
    try {
      await work()
    } catch (error) {
      onFailure(errorMessageOf(error))
    } finally {
      setBusy(false)
    }
  }
  return { busy, submit }
}
