/*
 * Collects the less common global settings: logging, worktrees, git fetching, the HTTP bridge, the
 * model registry and, behind a feature flag, Slack. The page reads the settings from the global
 * store and passes single values down to rows and sections. Changes go back through
 * `saveSettings`, each call naming just the field that changed. The log path is the exception: it
 * is asked from the bridge and can only be read and copied.
 */
import { TextInput } from '@mantine/core'
import { featureFlags } from '@ui/shell'
import { useEffect, useState } from 'react'
import { SlackSettingsSection } from '../accounts/slack-settings-section'
import { CopyButton } from '../form/copy-button'
import { useTextDraft } from '../form/drafts'
import styles from '../form/form.module.css'
import { NumberRow, SwitchRow } from '../form/setting-rows'
import { SettingsCard, SettingsPane, SettingsRow, SettingsSection } from '../form/settings-layout'
import { saveSettings, useGlobalSettingsStore } from '../global-settings-store'
import { PathSpacesWarning } from '../path-spaces-warning'
import { BridgeHttpSection } from './bridge-http-section'
import { ModelRegistrySection } from './model-registry-section'

export function AdvancedSettingsPage() {
  const settings = useGlobalSettingsStore(({ global }) => global)
  // The rows below read fields without a null check, so nothing may be rendered before the
  // settings are there.
  if (!settings) return null
  // A stored 0 for the log limits lies outside their ranges and means unset here, so `||` shows 10
  // MB and 5 files instead. The fetch interval has no such fallback and is shown as stored.
  return (
    <SettingsPane title="Advanced">
      <SettingsSection title="Logging">
        <SettingsCard>
          <LogLocationRow />
          <NumberRow
            label="Max Log File Size"
            description="Maximum size of each log file before it is rotated"
            min={1}
            max={100}
            suffix=" MB"
            value={settings.logMaxFileSizeMb || 10}
            onSave={(logMaxFileSizeMb) => saveSettings({ logMaxFileSizeMb })}
          />
          <NumberRow
            label="Max Log Files"
            description="Maximum number of archived log files to keep"
            min={1}
            max={50}
            value={settings.logMaxFiles || 5}
            onSave={(logMaxFiles) => saveSettings({ logMaxFiles })}
          />
        </SettingsCard>
      </SettingsSection>
      <SettingsSection title="Worktrees">
        <SettingsCard>
          <WorktreeDirectoryRow stored={settings.worktreeDirectory} />
          <SwitchRow
            label="Automatically discard uncommitted changes when starting agent sessions"
            description="When enabled, dirty worktrees are silently reset before each session. Disable to be prompted."
            value={settings.autoDiscardWorktreeChanges}
            onSave={(autoDiscardWorktreeChanges) => saveSettings({ autoDiscardWorktreeChanges })}
          />
        </SettingsCard>
      </SettingsSection>
      <SettingsSection title="Git">
        <SettingsCard>
          <NumberRow
            label="Background Fetch Interval"
            description="How often to run git fetch in the background to update ahead/behind counts"
            min={30}
            max={600}
            suffix=" seconds"
            value={settings.gitFetchIntervalSeconds}
            onSave={(gitFetchIntervalSeconds) => saveSettings({ gitFetchIntervalSeconds })}
          />
        </SettingsCard>
      </SettingsSection>
      <BridgeHttpSection port={settings.bridgeHttpPort} token={settings.bridgeHttpToken} />
      <ModelRegistrySection stored={settings.modelRegistry} />
      {featureFlags.slack && <SlackSettingsSection settings={settings} />}
    </SettingsPane>
  )
}

function LogLocationRow() {
  // The field and its copy button share this state, so both hold an empty string until the path
  // arrives.
  const [path, setPath] = useState('')
  // `void` makes the effect return undefined; React would otherwise receive the promise where it
  // expects a cleanup function.
  useEffect(() => void WindowBridge.getLogPath().then(setPath), [])
  return (
    <SettingsRow label="Log File Location" stacked>
      {(id) => (
        <TextInput
          id={id}
          readOnly
          className={styles.mono}
          value={path}
          rightSection={<CopyButton text={path} label="Copy log path" tooltip="Copy" />}
        />
      )}
    </SettingsRow>
  )
}

/**
 * A row of its own, so that the draft hook is not called conditionally after the page's early
 * return.
 */
function WorktreeDirectoryRow({ stored }: { stored: string }) {
  // Spaces around the path are dropped on saving, so a field with nothing but blanks is stored as
  // an empty string, which stands for the default directory.
  const { inputProps } = useTextDraft(stored, (text) => saveSettings({ worktreeDirectory: text.trim() }))
  // The warning about spaces reads the draft and not the stored path, so it follows the text in
  // the field.
  return (
    <SettingsRow
      label="Worktree Directory"
      description="Base directory for agent worktrees. Leave empty to use the default."
      stacked
    >
      {(id) => (
        <>
          <TextInput
            id={id}
            className={styles.mono}
            placeholder="~/.ivra/worktrees"
            spellCheck={false}
            {...inputProps}
          />
          <PathSpacesWarning path={inputProps.value} />
        </>
      )}
    </SettingsRow>
  )
}
