import { SegmentedControl, useMantineColorScheme } from '@mantine/core'
import { isColorScheme } from '@ui/shell'
import { useEffect, useEffectEvent } from 'react'
import { useDelayedSave } from '../form/drafts'
import { SliderRow, SwitchRow } from '../form/setting-rows'
import { SettingsCard, SettingsPane, SettingsRow, SettingsSection } from '../form/settings-layout'
import { saveSettings, useGlobalSettingsStore } from '../global-settings-store'

const COLOR_SCHEME_SAVE_DEBOUNCE_MS = 150
const COLOR_SCHEMES = [
  { value: 'auto', label: 'System' },
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
]
const SAVINGS_SLIDER_MARKS = [1, 5, 10, 20, 50].map((value) => ({ value, label: `${value}x` }))

export function GeneralSettingsPage() {
  const settings = useGlobalSettingsStore(({ global }) => global)
  if (!settings) return null
  return (
    <SettingsPane title="General">
      <SettingsSection title="Appearance">
        <SettingsCard>
          <ColorSchemeRow stored={settings.colorScheme || 'dark'} />
        </SettingsCard>
      </SettingsSection>
      <SettingsSection title="Notifications">
        <SettingsCard>
          <SwitchRow
            label="Desktop notifications"
            description="Show native OS notifications when agents need your attention and the window is not focused"
            value={settings.desktopNotifications}
            onSave={(desktopNotifications) => saveSettings({ desktopNotifications })}
          />
        </SettingsCard>
      </SettingsSection>
      <SettingsSection title="Cost">
        <SettingsCard>
          <SliderRow
            label="Subscription savings"
            description="Estimate how much your Claude subscription reduces API costs compared to pay-as-you-go pricing."
            min={1}
            max={50}
            unit="x"
            marks={SAVINGS_SLIDER_MARKS}
            value={Math.round(1 / settings.subscriptionSavingsMultiplier)}
            onSave={(factor) => saveSettings({ subscriptionSavingsMultiplier: 1 / factor })}
          />
        </SettingsCard>
      </SettingsSection>
    </SettingsPane>
  )
}

function ColorSchemeRow({ stored }: { stored: string }) {
  const [shown, choose] = useDelayedSave(
    stored,
    (colorScheme) => saveSettings({ colorScheme }),
    COLOR_SCHEME_SAVE_DEBOUNCE_MS,
  )
  const { setColorScheme } = useMantineColorScheme()
  const paintWindow = useEffectEvent((scheme = stored) => isColorScheme(scheme) && setColorScheme(scheme))
  useEffect(() => {
    paintWindow(shown)
    // A choice that was never saved must not stay on the window.
    return () => void paintWindow()
  }, [shown])

  return (
    <SettingsRow label="Color scheme">
      <SegmentedControl
        aria-label="Color scheme"
        size="xs"
        w={220}
        withItemsBorders={false}
        data={COLOR_SCHEMES}
        value={shown}
        onChange={choose}
      />
    </SettingsRow>
  )
}
