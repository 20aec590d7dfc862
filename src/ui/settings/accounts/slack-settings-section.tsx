/*
 * Edits the bot token, display name and default channel for Slack notifications, and lets the user
 * test the connection. The token is kept as a credential and read back through the stored
 * accounts, while the two names belong to the global settings passed in by the parent. Nothing is
 * rendered until the accounts have loaded.
 */
import { PasswordInput, TextInput } from '@mantine/core'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { callsOf } from '@ui/shell'
import { TestButton, TestResultBanner } from '../credentials/test-button'
import { useStoredAccounts } from '../credentials/use-stored-accounts'
import { useStoredTest } from '../credentials/use-stored-test'
import { useTextDraft } from '../form/drafts'
import { SELECT_WIDTH } from '../form/setting-rows'
import { SettingsCard, SettingsRow, SettingsSection } from '../form/settings-layout'
import type { GlobalSettings } from '../global-settings'
import { saveSettings } from '../global-settings-store'

const calls = callsOf(CredentialService)

export function SlackSettingsSection({ settings }: { settings: GlobalSettings }) {
  const accounts = useStoredAccounts()
  // Shared by the draft and the test button, so both store the token trimmed and then reload the
  // accounts that the field takes its value from.
  const saveToken = (text: string) =>
    calls.setCredential({ provider: 'slack', credential: { token: text.trim() } }).then(accounts.reload)
  const token = useTextDraft(accounts.providers.slack?.token ?? '', saveToken).inputProps
  const name = useTextDraft(settings.slackHumanName, (slackHumanName) => saveSettings({ slackHumanName })).inputProps
  const channel = useTextDraft(settings.slackChannel, (slackChannel) => saveSettings({ slackChannel })).inputProps
  const { isTesting, result, test, clear } = useStoredTest('slack')
  // Placed after all hooks, because their number must not change between the renders before and
  // after loading.
  if (!accounts.isLoaded) return null

  // `onInput` comes after the spread of `token`, so typing a new token clears the result of the
  // last test. The test button hands over a save of the text now in the field.
  return (
    <SettingsSection title="Slack Notifications">
      <SettingsCard>
        <SettingsRow label="Bot Token">
          {(id) => (
            <PasswordInput
              id={id}
              w={SELECT_WIDTH}
              placeholder="xoxb-..."
              autoComplete="off"
              {...token}
              onInput={clear}
            />
          )}
        </SettingsRow>
        <SettingsRow label="Display Name">
          {(id) => <TextInput id={id} w={SELECT_WIDTH} placeholder="Ada" {...name} />}
        </SettingsRow>
        <SettingsRow label="Default Channel">
          {(id) => <TextInput id={id} w={SELECT_WIDTH} placeholder="#agents" spellCheck={false} {...channel} />}
        </SettingsRow>
      </SettingsCard>
      <TestButton isTesting={isTesting} onClick={() => test(() => saveToken(token.value))} />
      <TestResultBanner result={result} />
    </SettingsSection>
  )
}
