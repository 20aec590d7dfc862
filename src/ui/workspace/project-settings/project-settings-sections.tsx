import { Center, Loader } from '@mantine/core'
import { useTabs } from '@ui/session/tabs'
import { EncryptionWarning, useStoredAccounts } from '@ui/settings'
import { Banner } from '@ui/shell'
import { useEffect } from 'react'
import { ProgramsSection } from '../programs/programs-section'
import { AccountSection } from './account-section'
import styles from './project-settings.module.css'
import { ACCOUNT_PROVIDERS, scopedCredentialKey } from './providers'
import { RuntimeSettingsSection } from './runtime/runtime-settings-section'
import { saveRuntimeSettings } from './runtime/save-runtime-settings'
import { TrackerSection } from './tracker-section'

interface Props {
  onClose(): void
  onConfirming(isConfirming: boolean): void
}

/** Mounted while the dialog is open, so closing it drops all typed text and ends the sign-ins. */
export default function ProjectSettingsSections({ onClose, onConfirming }: Props) {
  const projectId = useTabs((tabs) => tabs.projectId)
  const accounts = useStoredAccounts()
  // The answer to an agent's question may have changed a setting since the project was opened.
  useEffect(() => void saveRuntimeSettings({}), [])
  if (!accounts.isLoaded) {
    if (accounts.loadError) return <Banner tone="danger">{accounts.loadError}</Banner>
    return (
      <Center py="xl">
        <Loader size="sm" aria-label="Loading the settings" />
      </Center>
    )
  }

  const connected = ACCOUNT_PROVIDERS.filter(
    (provider) =>
      accounts.providers[provider]?.token ||
      accounts.providers[scopedCredentialKey(provider, 'project', projectId)]?.token,
  )
  return (
    <div className={styles.sections}>
      <EncryptionWarning accounts={accounts} />
      <TrackerSection connected={connected} onLaunch={onClose} onConfirming={onConfirming} />
      <section aria-label="Accounts">
        <h3>Accounts</h3>
        <div className={styles.accounts}>
          {ACCOUNT_PROVIDERS.map((provider) => (
            <AccountSection key={provider} provider={provider} projectId={projectId} accounts={accounts} />
          ))}
        </div>
      </section>
      <RuntimeSettingsSection />
      <ProgramsSection onReview={onClose} />
    </div>
  )
}
