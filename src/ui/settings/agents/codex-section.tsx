/*
 * Renders the Codex part of the settings: a key field and a list of options, each saved as soon as
 * its row reports a change. The two halves take different paths. The key goes to the credential
 * service and is kept in component state only to notice changes, while the options come in as a
 * prop and go out through the settings store. The choice rows are generated from one table.
 */
import { PasswordInput } from '@mantine/core'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { callsOf } from '@ui/shell'
import { useState } from 'react'
import { useTextDraft } from '../form/drafts'
import { SELECT_WIDTH, SelectRow, SwitchRow } from '../form/setting-rows'
import { SettingsCard, SettingsRow, SettingsSection } from '../form/settings-layout'
import type { GlobalSettings } from '../global-settings'
import { saveSettings } from '../global-settings-store'

type CodexOptions = GlobalSettings['codex']

/**
 * Each entry drives one select row: `field` is the key read from and written to the options, and
 * `values` are both offered and stored. `as const` keeps the literal types, so `options[field]`
 * stays typed; the row gets a copy because the tuple is readonly.
 */
const CODEX_CHOICES = [
  { field: 'approvalPolicy', label: 'Approval policy', values: ['never', 'on-request', 'on-failure', 'untrusted'] },
  { field: 'sandboxMode', label: 'Sandbox mode', values: ['read-only', 'workspace-write', 'danger-full-access'] },
  { field: 'reasoningEffort', label: 'Reasoning effort', values: ['minimal', 'low', 'medium', 'high', 'xhigh'] },
  { field: 'webSearchMode', label: 'Web search', values: ['disabled', 'cached', 'live'] },
] as const

/** Codex's API key and options. The options are stored as one record. */
export function CodexSection({ options }: { options: CodexOptions }) {
  // Sends the whole record with the changes laid over it. Picking "read-only" as sandbox mode, for
  // example, also sends the current approval policy and the other options.
  const save = (changes: Partial<CodexOptions>) => saveSettings({ codex: { ...options, ...changes } })
  // Starts empty because the stored key is never loaded. Leaving a blank or whitespace-only field
  // at first therefore equals the saved text and writes nothing.
  const [savedKey, setSavedKey] = useState('')
  const apiKey = useTextDraft(savedKey, async (text) => {
    const token = text.trim()
    if (token === savedKey) return
    await callsOf(CredentialService).setCredential({ provider: 'codex-api-key', credential: { token } })
    // Set only after the call has succeeded, so after a failure the same text still counts as new
    // and can be sent again.
    setSavedKey(token)
  })

  return (
    <SettingsSection title="Codex">
      <SettingsCard>
        <SettingsRow label="API key" description="Replaces the stored key, which is not shown here">
          {(id) => <PasswordInput id={id} w={SELECT_WIDTH} autoComplete="off" {...apiKey.inputProps} />}
        </SettingsRow>
        {CODEX_CHOICES.map(({ field, label, values }) => (
          <SelectRow
            key={field}
            label={label}
            options={[...values]}
            value={options[field]}
            onSave={(value) => save({ [field]: value })}
          />
        ))}
        <SwitchRow
          label="Network access"
          description="Let commands in Codex's sandbox reach the network"
          value={options.networkAccessEnabled}
          onSave={(networkAccessEnabled) => save({ networkAccessEnabled })}
        />
      </SettingsCard>
    </SettingsSection>
  )
}
