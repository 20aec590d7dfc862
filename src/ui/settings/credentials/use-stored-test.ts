import { errorMessageOf } from '@shared/error-message'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { callsOf } from '@ui/shell'
import { useState } from 'react'
import type { TestResult } from './store-tested-credential'

const calls = callsOf(CredentialService)

/** Tests what is stored under a key, for settings that are kept whether they work or not. */
export function useStoredTest(provider: string) {
  const [state, setState] = useState<{ isTesting: boolean; result?: TestResult }>({ isTesting: false })
  return {
    ...state,
    clear: () => setState(({ isTesting }) => ({ isTesting })),
    /** `save` stores what is still only typed. */
    async test(save: () => Promise<unknown>) {
      setState({ isTesting: true })
      const result = await save()
        .then(() => calls.testConnection({ provider }))
        .catch((error) => ({ success: false, message: errorMessageOf(error) }))
      setState({ isTesting: false, result })
    },
  }
}
