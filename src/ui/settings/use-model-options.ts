import type { OpenCodeProviders } from '@shared/agent-sessions'
import { buildModelOptions, parseJsonList } from '@shared/models'
import { useCallback, useEffect, useMemo, useState } from 'react'
import type { GlobalSettings } from './global-settings'

/** The models to choose from: the catalogue and those of the connected OpenCode providers. */
export function useModelOptions(settings: Pick<GlobalSettings, 'modelRegistry' | 'favoriteModels'> | null) {
  const [providers, setProviders] = useState<OpenCodeProviders>()
  const [loading, setLoading] = useState(true)

  const refresh = useCallback(async () => {
    setLoading(true)
    try {
      setProviders(await WindowBridge.opencode.listProviders())
    } catch {
      // The catalogue is usable without OpenCode, and the last known providers stay.
    } finally {
      setLoading(false)
    }
  }, [])
  useEffect(() => void refresh(), [refresh])

  const overridesJson = settings?.modelRegistry
  const favoritesJson = settings?.favoriteModels
  const modelOptions = useMemo(
    () => buildModelOptions(providers?.all, providers?.connected, overridesJson),
    [providers, overridesJson],
  )
  const favoriteModels = useMemo(
    () => parseJsonList(favoritesJson).filter((choice) => typeof choice === 'string'),
    [favoritesJson],
  )
  return { providers, modelOptions, favoriteModels, loading, refresh }
}
