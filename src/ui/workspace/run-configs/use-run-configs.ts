import { errorMessageOf } from '@shared/error-message'
import type { RunConfiguration } from '@shared/schema/havrindel/v1/run_config_pb'
import { useCallback, useEffect, useRef, useState } from 'react'
import type { RunConfigClient } from './run-config-client'

interface Listing {
  /** Missing until the first answer. */
  configurations?: RunConfiguration[]
  error?: string
}

/** Loads the project's run configurations. `reload` never fails, and answers the new list. */
export function useRunConfigs(client: RunConfigClient) {
  const [listing, setListing] = useState<Listing>({})
  const lastRequest = useRef(0)
  const reload = useCallback(async () => {
    const request = ++lastRequest.current
    const loaded = await client.list().then(
      (configurations) => ({ configurations }),
      (error) => ({ configurations: [], error: errorMessageOf(error) || 'Failed to load configurations' }),
    )
    if (request === lastRequest.current) setListing(loaded)
    return loaded.configurations
  }, [client])
  useEffect(() => void reload(), [reload])
  return { ...listing, reload }
}
