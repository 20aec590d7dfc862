import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { useState } from 'react'
import { type CredentialFields, storeTestedCredential, type TestResult } from './store-tested-credential'
import { useAttempt } from './use-attempt'

/** The account that a form connects. */
export interface AccountTarget {
  credentialKey: string
  /** Fills the fields that the user has not changed, but never the token. */
  prefill?: ProviderCredential
  /** The account has been stored. */
  onConnected(): Promise<void> | void
}

/** Tests a typed token, and stores it when it works. */
export function useTokenTest({ credentialKey, onConnected }: AccountTarget) {
  const [state, setState] = useState<{ isTesting: boolean; testResult?: TestResult }>({ isTesting: false })
  const attempt = useAttempt()
  return {
    ...state,

    /** Answers whether the account was stored. */
    async test(candidate: CredentialFields): Promise<boolean> {
      const signal = attempt.begin()
      setState({ isTesting: true })
      const result = await storeTestedCredential(credentialKey, candidate, signal).catch(() => ({
        success: false,
        message: 'Connection failed. Please try again.',
      }))
      if (signal.aborted) return false
      if (result.success) await onConnected()
      setState({ isTesting: false, testResult: result.success ? undefined : result })
      return result.success
    },

    /** Forgets the result; a running test stores nothing. */
    reset() {
      attempt.cancel()
      setState({ isTesting: false })
    },
  }
}
