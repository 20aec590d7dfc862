/*
 * Lays the user's edits over the stored account and derives a trimmed credential from both at each
 * render. Testing goes through `useTokenTest`, which stores what the service accepts, while `keep`
 * can store an incomplete form without its token.
 */
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { callsOf, tellFailure } from '@ui/shell'
import { useState } from 'react'
import { type AccountTarget, useTokenTest } from './use-token-test'

const calls = callsOf(CredentialService)

export interface JiraFields {
  siteUrl: string
  email: string
  token: string
}

export type JiraAccount = ReturnType<typeof useJiraAccount>

/** The fields and operations of a Jira form. */
export function useJiraAccount(target: AccountTarget) {
  const { credentialKey, prefill } = target
  // Holds edited fields only. An untouched one follows `prefill`, and an emptied one stays empty,
  // since '' still overrides the prefill.
  const [typed, setTyped] = useState<Partial<JiraFields>>({})
  const { test, reset, ...testState } = useTokenTest(target)
  const fields = { siteUrl: prefill?.baseUrl ?? '', email: prefill?.username ?? '', token: '', ...typed }
  const credential = { baseUrl: fields.siteUrl.trim(), username: fields.email.trim(), token: fields.token.trim() }
  const isComplete = Object.values(credential).every(Boolean)
  const canSubmit = isComplete && !testState.isTesting
  const tellNotStored = tellFailure('The account could not be stored')

  async function testConnection() {
    // Dropping the edits after a success empties the token and shows the prefilled site and email
    // again.
    if (canSubmit && (await test(credential))) setTyped({})
  }

  return {
    ...testState,
    fields,
    canSubmit,
    change(changes: Partial<JiraFields>) {
      reset()
      setTyped((before) => ({ ...before, ...changes }))
    },
    testConnection,

    /** Keeps what has been typed so far. The token counts as a connection, so it is stored only through a test. */
    async keep() {
      const { baseUrl, username } = credential
      const isChanged = baseUrl !== (prefill?.baseUrl ?? '') || username !== (prefill?.username ?? '')
      // A complete form whose last test failed is not tested again here; an edit clears
      // `testResult` and so allows another try.
      if (isComplete && !testState.testResult) await testConnection()
      else if (!isComplete && isChanged) {
        await calls.setCredential({ provider: credentialKey, credential: { baseUrl, username } }).catch(tellNotStored)
      }
    },
  }
}
