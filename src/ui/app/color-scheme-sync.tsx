import { useMantineColorScheme } from '@mantine/core'
import { useSettingsStore } from '@ui/project/settings-store'
import { useGlobalSettingsStore } from '@ui/settings/global-settings-store'
import { isColorScheme } from '@ui/shell/theme/color-scheme'
import { useEffect } from 'react'

/** Draws the window in the colour scheme of the settings. */
export function ColorSchemeSync() {
  const { setColorScheme } = useMantineColorScheme()
  const ofProjectWindow = useSettingsStore(({ global }) => global?.colorScheme)
  const ofOtherWindows = useGlobalSettingsStore(({ global }) => global?.colorScheme)
  const chosen = ofProjectWindow ?? ofOtherWindows

  useEffect(() => {
    if (isColorScheme(chosen)) setColorScheme(chosen)
  }, [chosen, setColorScheme])
  return null
}
