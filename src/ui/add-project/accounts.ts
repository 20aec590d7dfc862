import { AuthMethod, CredentialService, type ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import type { RemoteTrackerKind } from '@shared/trackers'
import { callsOf } from '@ui/shell'
import { useCallback, useEffect, useState } from 'react'

/** The accounts that count for new projects. */
export type Accounts = Record<RemoteTrackerKind, boolean>

const calls = callsOf(CredentialService)

export function useAccounts(): Accounts & { load(): Promise<void> } {
  const [accounts, setAccounts] = useState<Accounts>({ github: false, jira: false, linear: false })

  const load = useCallback(async () => {
    try {
      const { providers: { github, jira, linear } = {} } = (await calls.getCredentials({})).credentials ?? {}
      setAccounts({ github: isConnected(github), jira: isConnected(jira), linear: isConnected(linear) })
    } catch {} // The accounts stay as they were.
  }, [])

  useEffect(() => {
    void load()
    // The user may come from the settings window, where accounts are connected.
    const reload = () => void load()
    window.addEventListener('focus', reload)
    return () => window.removeEventListener('focus', reload)
  }, [load])
  return { ...accounts, load }
}

function isConnected(credential: ProviderCredential | undefined): boolean {
  return credential?.authMethod === AuthMethod.OAUTH || Boolean(credential?.token)
}
