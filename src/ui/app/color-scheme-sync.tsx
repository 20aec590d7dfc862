import { useMantineColorScheme } from '@mantine/core'
import { useSettingsStore } from '@ui/project/settings-store'
import { useGlobalSettingsStore } from '@ui/settings/global-settings-store'
import { isColorScheme } from '@ui/shell/theme/color-scheme'
import { useEffect, useEffectEvent } from 'react'

/** Draws the window in the colour scheme of the settings. */
export function ColorSchemeSync() {
  const { setColorScheme } = useMantineColorScheme()
  const ofProjectWindow = useSettingsStore(({ global }) => global?.colorScheme)
  const ofOtherWindows = useGlobalSettingsStore(({ global }) => global?.colorScheme)
  const chosen = ofProjectWindow ?? ofOtherWindows

  // `setColorScheme` is new at each render. As a dependency it would undo a choice that is not saved yet.
  const paintWindow = useEffectEvent(setColorScheme)
  useEffect(() => {
    if (isColorScheme(chosen)) paintWindow(chosen)
  }, [chosen])
  return null
}
