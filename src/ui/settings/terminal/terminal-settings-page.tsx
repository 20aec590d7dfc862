import { ColorInput, useComputedColorScheme } from '@mantine/core'
import { TERMINAL_SWATCHES } from '@ui/shell'
import { useLiveDraft } from '../form/drafts'
import styles from '../form/form.module.css'
import { SELECT_WIDTH, SelectRow, SliderRow } from '../form/setting-rows'
import { SettingsCard, SettingsPane, SettingsRow } from '../form/settings-layout'
import type { GlobalSettings } from '../global-settings'
import { saveSettings, useGlobalSettingsStore } from '../global-settings-store'

const TERMINAL_FONT_FAMILIES = [
  'System Default',
  'JetBrains Mono',
  'Fira Code',
  'Cascadia Code',
  'Source Code Pro',
  'Hack',
  'IBM Plex Mono',
  'Inconsolata',
  'Roboto Mono',
  'Ubuntu Mono',
  'Iosevka',
]
const FONT_SIZE_MARKS = [10, 13, 18, 24].map((value) => ({ value, label: String(value) }))
const FOREGROUNDS = {
  light: { label: 'Foreground Color (Light)', field: 'terminalForegroundColorLight' },
  dark: { label: 'Foreground Color (Dark)', field: 'terminalForegroundColor' },
} as const

export function TerminalSettingsPage() {
  const settings = useGlobalSettingsStore(({ global }) => global)
  const scheme = useComputedColorScheme('dark', { getInitialValueInEffect: false })
  if (!settings) return null
  return (
    <SettingsPane title="Terminal">
      <SettingsCard>
        <SelectRow
          label="Font Family"
          options={TERMINAL_FONT_FAMILIES}
          value={settings.terminalFontFamily || 'System Default'}
          onSave={(terminalFontFamily) => saveSettings({ terminalFontFamily })}
        />
        <SliderRow
          label="Font Size"
          min={10}
          max={24}
          unit="px"
          marks={FONT_SIZE_MARKS}
          outlivesPage
          value={settings.terminalFontSize || 13}
          onSave={(terminalFontSize) => saveSettings({ terminalFontSize })}
        />
        <ForegroundRow key={scheme} scheme={scheme} settings={settings} />
      </SettingsCard>
    </SettingsPane>
  )
}

function ForegroundRow({ scheme, settings }: { scheme: 'light' | 'dark'; settings: GlobalSettings }) {
  const { label, field } = FOREGROUNDS[scheme]
  const swatches = TERMINAL_SWATCHES[scheme]
  const draft = useLiveDraft(
    settings[field] || swatches[0],
    (color) => saveSettings({ [field]: color }),
    (text) => /^#(?:[\da-f]{3}){1,2}$/i.test(text),
  )
  const error = `Enter a hexadecimal color such as ${swatches[0]}. The setting was not changed.`
  return (
    <SettingsRow label={label} error={draft.wasRefused ? error : undefined}>
      {(id) => (
        <ColorInput
          id={id}
          w={SELECT_WIDTH}
          className={styles.mono}
          format="hex"
          swatches={[...swatches]}
          swatchesPerRow={swatches.length}
          withEyeDropper={false}
          fixOnBlur={false}
          value={draft.text}
          error={draft.wasRefused}
          onChange={draft.change}
          onBlur={draft.finish}
          onKeyDown={({ key }) => key === 'Enter' && draft.finish()}
        />
      )}
    </SettingsRow>
  )
}
