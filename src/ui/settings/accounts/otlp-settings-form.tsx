/*
 * Edits where and how session metrics are pushed, and offers a test of the connection. The values
 * live in two places: endpoint, username and interval go to the global settings, while the
 * authorization header is stored as a credential. Text fields are drafts over the stored values,
 * each with its own save function. The endpoint alone is also validated, and the same check
 * decides whether the test button is enabled.
 */
import { PasswordInput, Select, Text, TextInput } from '@mantine/core'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { callsOf } from '@ui/shell'
import styles from '../credentials/credentials.module.css'
import { TestButton, TestResultBanner } from '../credentials/test-button'
import type { StoredAccounts } from '../credentials/use-stored-accounts'
import { useStoredTest } from '../credentials/use-stored-test'
import { useTextDraft } from '../form/drafts'
import { saveSettings, useGlobalSettingsStore } from '../global-settings-store'

const calls = callsOf(CredentialService)

/**
 * The values are strings because the select works with strings; the stored number is converted on
 * the way in and back again on saving.
 */
const OTLP_PUSH_INTERVAL_OPTIONS = [
  { value: '15', label: '15s' },
  { value: '30', label: '30s' },
  { value: '45', label: '45s' },
  { value: '60', label: '1m' },
  { value: '300', label: '5m' },
]

/** An endpoint that was refused, for when the user comes back from another page. */
const unsavedEndpoint = {}

export function OtlpSettingsForm({ accounts }: { accounts: StoredAccounts }) {
  const settings = useGlobalSettingsStore(({ global }) => global)
  const saveEndpoint = (text: string) => saveSettings({ otlpEndpoint: text.trim() })
  // The header is shown from `accounts`, so the accounts are reloaded after the credential has
  // been written.
  const saveHeader = (token: string) =>
    calls.setCredential({ provider: 'otlp', credential: { token: token.trim() } }).then(accounts.reload)
  // The validator and the `unsavedEndpoint` object, which lives outside the component and so
  // outlasts it, are what set this draft apart from the other two.
  const endpoint = useTextDraft(
    settings?.otlpEndpoint ?? '',
    saveEndpoint,
    validateEndpoint,
    unsavedEndpoint,
  ).inputProps
  const header = useTextDraft(accounts.otlpAuthHeader, saveHeader).inputProps
  const username = useTextDraft(settings?.otlpUsername ?? '', (otlpUsername) =>
    saveSettings({ otlpUsername }),
  ).inputProps
  const { isTesting, result, test } = useStoredTest('otlp')

  // The test button passes `test` a callback that saves endpoint and header together, so text
  // still in the fields is included. An interval that is unset or 0 is displayed as 15 seconds.
  return (
    <div className={styles.form}>
      <div>
        <Text component="h2" fw={600}>
          OpenTelemetry Metrics
        </Text>
        <Text size="xs" c="dimmed" mt={2}>
          Push session metrics to any OTLP-compatible backend (Grafana, Datadog, etc.). Ivra does not host any telemetry
          infrastructure — you own the endpoint.
        </Text>
      </div>
      <TextInput label="Endpoint URL" placeholder="http://localhost:4318/v1/metrics" spellCheck={false} {...endpoint} />
      <PasswordInput
        label="Authorization Header"
        placeholder="Basic base64(instanceId:apiToken)"
        autoComplete="off"
        {...header}
      />
      <TextInput label="Username" placeholder="ada" spellCheck={false} {...username} />
      <Select
        label="Push Interval"
        description="A running push keeps its interval until Ivra restarts."
        inputWrapperOrder={['label', 'input', 'description']}
        data={OTLP_PUSH_INTERVAL_OPTIONS}
        value={String(settings?.otlpPushIntervalSeconds || 15)}
        allowDeselect={false}
        onChange={(seconds) => void saveSettings({ otlpPushIntervalSeconds: Number(seconds ?? 15) })}
      />
      <TestButton
        isTesting={isTesting}
        disabled={endpoint.value.trim() === '' || validateEndpoint(endpoint.value) !== undefined}
        onClick={() => test(() => Promise.all([saveEndpoint(endpoint.value), saveHeader(header.value)]))}
      />
      <TestResultBanner result={result} />
    </div>
  )
}

/** An empty endpoint turns the push off. */
function validateEndpoint(text: string): string | undefined {
  const address = text.trim()
  // Empty text passes as valid so that it can be saved, but the test button checks for it
  // separately and stays disabled.
  if (address === '') return undefined
  if (!/^https?:\/\//i.test(address) || !URL.canParse(address))
    return 'Enter a URL that starts with http:// or https://'
  // No request can be sent to such a URL, and the endpoint is not stored encrypted.
  const { username, password } = new URL(address)
  return username || password
    ? 'Enter the user name and password as an authorization header, not in the URL'
    : undefined
}
