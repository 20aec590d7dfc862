/*
 * Renders one tab for each external account and one for the OpenTelemetry settings, all working on
 * the same stored accounts. The page builds every panel on each render but puts just the selected
 * one on screen. Each panel hook picks its credential out of the stored accounts and chooses
 * between a form to connect and a view of the connected account. After a connection is made,
 * `reload` is passed on as the callback, so that the panels see the new credential.
 */
import { Button, Tabs } from '@mantine/core'
import { AuthMethod, type ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import { Banner } from '@ui/shell'
import { Lock } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { ConnectedAccount } from '../credentials/connected-account'
import { EncryptionWarning } from '../credentials/encryption-warning'
import { GitHubCredentialForm, GitLabCredentialForm } from '../credentials/host-credential-form'
import { ACCOUNT_NAMES, displayHost, type HostProvider } from '../credentials/hosts'
import { JiraCredentialForm } from '../credentials/jira-credential-form'
import { LinearSignInForm } from '../credentials/linear-sign-in-form'
import { useHostAccount } from '../credentials/use-host-account'
import { useJiraAccount } from '../credentials/use-jira-account'
import { useLinearSignIn } from '../credentials/use-linear-sign-in'
import { type StoredAccounts, useStoredAccounts } from '../credentials/use-stored-accounts'
import { SettingsCard, SettingsPane } from '../form/settings-layout'
import styles from './accounts.module.css'
import { OtlpSettingsForm } from './otlp-settings-form'

/**
 * The keys serve as tab values and as keys of `panels`, and their order is the order of the tabs,
 * with OpenTelemetry last. The section type is derived from this object, so a new entry needs a
 * panel before the code type-checks.
 */
const ACCOUNT_SECTIONS = { ...ACCOUNT_NAMES, otlp: 'OpenTelemetry' }
type AccountSection = keyof typeof ACCOUNT_SECTIONS

/**
 * `hasOwn` ignores inherited names, so a string such as "toString" is not taken for a section.
 * Null and undefined are looked up as an empty string.
 */
const isAccountSection = (name: string | null | undefined): name is AccountSection =>
  Object.hasOwn(ACCOUNT_SECTIONS, name ?? '')

/** The accounts that every project uses unless it has its own. */
export function AccountsPage({ scrollTo }: { scrollTo?: string }) {
  const accounts = useStoredAccounts()
  // `scrollTo` counts on the first render only; a later change of the prop does not switch the
  // tab. A missing or unknown name opens GitHub.
  const [section, setSection] = useState(isAccountSection(scrollTo) ? scrollTo : 'github')
  // The panels' state lives here, so that typed text and running sign-ins outlast a change of tab.
  const panels: Record<AccountSection, ReactNode> = {
    github: useHostPanel('github', accounts),
    gitlab: useHostPanel('gitlab', accounts),
    jira: useJiraPanel(accounts),
    linear: useLinearPanel(accounts),
    otlp: <OtlpSettingsForm accounts={accounts} />,
  }
  // This return has to stay below the panel hooks, because React needs the same hooks in the same
  // order on every render. After a failed load the page is still shown, with the error in a
  // banner.
  if (!accounts.isLoaded && !accounts.loadError) return null

  return (
    <SettingsPane title="Accounts" description="Used by every project that has no account of its own.">
      {accounts.loadError && <Banner tone="danger">{accounts.loadError}</Banner>}
      <EncryptionWarning accounts={accounts}>For production use, install a code-signed build.</EncryptionWarning>
      <Tabs value={section} onChange={(value) => isAccountSection(value) && setSection(value)}>
        <Tabs.List aria-label="Accounts">
          {Object.entries(ACCOUNT_SECTIONS).map(([value, label]) => (
            <Tabs.Tab key={value} value={value}>
              {label}
            </Tabs.Tab>
          ))}
        </Tabs.List>
        <Tabs.Panel key={section} value={section} className={styles.panel}>
          <SettingsCard>
            <div className={styles.content}>{panels[section]}</div>
          </SettingsCard>
          {accounts.encryptionAvailable && (
            <p className={styles.note}>
              <Lock size={12} aria-hidden />
              Credentials are encrypted using your operating system's keychain.
            </p>
          )}
        </Tabs.Panel>
      </Tabs>
    </SettingsPane>
  )
}

/**
 * Runs for GitHub and GitLab on every render, whichever tab is open, since it calls hooks itself.
 */
function useHostPanel(provider: HostProvider, { providers, reload, disconnect }: StoredAccounts): ReactNode {
  const stored = providers[provider]
  const form = useHostAccount(provider, { credentialKey: provider, prefill: stored, onConnected: reload })
  const Form = provider === 'github' ? GitHubCredentialForm : GitLabCredentialForm
  // Undefined means that nothing usable is stored. The form then shows the host being typed;
  // otherwise it shows the host of the stored credential.
  const method = authMethodOf(stored)
  const storedHost = displayHost(provider, stored?.baseUrl)
  function onDisconnect() {
    // The next token is probably for the same server, and must not go to the public one by oversight.
    form.onHostChange(storedHost)
    // Host and application ID are copied into the form before the disconnect starts, while
    // `stored` still holds the old values.
    form.onApplicationIdChange(stored?.applicationId ?? '')
    void disconnect(provider)
  }
  // Leaving the token field starts a connection test for GitHub alone, and just while there is no
  // test result yet. GitLab gets no blur handler.
  return (
    <Form
      {...form}
      onTokenBlur={provider === 'github' && !form.testResult ? form.onTestConnection : undefined}
      activeAuthMethod={method}
      host={method ? storedHost : form.host}
      username={stored?.username}
      accountId={stored?.accountId}
      onDisconnect={onDisconnect}
    />
  )
}

function useJiraPanel({ providers: { jira }, reload, disconnect }: StoredAccounts): ReactNode {
  const account = useJiraAccount({ credentialKey: 'jira', prefill: jira, onConnected: reload })
  // A record without a token still counts as not connected, so it shows the form, prefilled from
  // that record. Leaving a field calls `account.keep`.
  if (!jira?.token) {
    return <JiraCredentialForm account={account} onFieldBlur={account.keep} />
  }
  const via = authMethodOf(jira) === 'oauth' ? 'Jira OAuth' : 'API Token'
  return <ConnectedAccount {...jira} via={via} onDisconnect={() => disconnect('jira')} />
}

/**
 * The sign-in hook is called before the branch, so its state survives a switch between the form
 * and the connected view.
 */
function useLinearPanel({ providers: { linear }, reload, disconnect }: StoredAccounts): ReactNode {
  const signIn = useLinearSignIn(reload)
  // Just an OAuth credential counts as connected here. A plain token gives 'pat' and still leads
  // to the sign-in form.
  if (authMethodOf(linear) === 'oauth') {
    return <ConnectedAccount {...linear} via="Linear OAuth" onDisconnect={() => disconnect('linear')} />
  }
  return (
    <>
      <LinearSignInForm signIn={signIn} credentialKey="linear" />
      {signIn.isWaiting && (
        <Button variant="subtle" color="gray" fullWidth mt="sm" onClick={signIn.cancel}>
          Cancel
        </Button>
      )}
    </>
  )
}

/**
 * OAuth is checked first, so an OAuth credential that also holds a token gives 'oauth'. Any other
 * credential with a non-empty token gives 'pat', and an empty token or no credential gives
 * undefined.
 */
function authMethodOf(credential: ProviderCredential | undefined): 'oauth' | 'pat' | undefined {
  if (credential?.authMethod === AuthMethod.OAUTH) return 'oauth'
  return credential?.token ? 'pat' : undefined
}
