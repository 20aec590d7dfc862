import { errorMessageOf } from '@shared/error-message'
import { CredentialService, type GetCredentialsResponse } from '@shared/schema/havrindel/v1/credential_pb'
import { callsOf, tellFailure } from '@ui/shell'
import { useCallback, useEffect, useState } from 'react'

const calls = callsOf(CredentialService)

export type StoredAccounts = ReturnType<typeof useStoredAccounts>

/** The stored credentials, kept up to date when any window changes them. */
export function useStoredAccounts() {
  const [stored, setStored] = useState<GetCredentialsResponse>()
  const [loadError, setLoadError] = useState<string>()

  const load = useCallback(async (retryKeyStore: boolean) => {
    try {
      setStored(await calls.getCredentials({ retryKeyStore }))
      setLoadError(undefined)
    } catch (error) {
      setLoadError(`The accounts could not be read: ${errorMessageOf(error)}`)
    }
  }, [])
  const reload = useCallback(() => load(false), [load])
  useEffect(() => {
    void reload()
    return WindowBridge.onCapabilityLevelChanged(() => void reload())
  }, [reload])

  return {
    isLoaded: stored !== undefined,
    loadError,
    /** By key: "github", or "github:repo:<project id>" for the account of one project. */
    providers: stored?.credentials?.providers ?? {},
    otlpAuthHeader: stored?.credentials?.otlpAuthHeader ?? '',
    encryptionAvailable: stored?.encryptionAvailable ?? true,
    /** There are stored accounts, but they cannot be read now. */
    isUnreadable: stored?.unreadable ?? false,
    reload,
    retryKeyStore: () => load(true),
    disconnect: (provider: string) =>
      calls.deleteCredential({ provider }).then(reload, tellFailure('The account could not be disconnected')),
  }
}
