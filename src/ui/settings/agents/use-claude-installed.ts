/*
 * Asks the readiness service once per mount whether Claude is installed. A failed call or an
 * answer without that entry leaves the value undefined, so callers can tell unknown from not
 * installed.
 */
import { ReadinessService } from '@shared/schema/havrindel/v1/readiness_pb'
import { callsOf } from '@ui/shell'
import { useEffect, useState } from 'react'

/** Undefined until it is known. */
export function useClaudeInstalled(): boolean | undefined {
  const [installed, setInstalled] = useState<boolean>()
  useEffect(() => {
    callsOf(ReadinessService)
      .checkReadiness({})
      .then(({ result }) => setInstalled(result?.claudeCode?.installed))
      .catch(() => {})
  }, [])
  return installed
}
