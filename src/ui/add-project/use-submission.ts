import { errorMessageOf } from '@shared/error-message'
import { useState } from 'react'

/** Runs a form's action with a busy flag, and passes an error's message to `onFailure`. */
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
