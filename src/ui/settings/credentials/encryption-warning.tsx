/*
 * Turns the state of the stored accounts into at most one banner. Unreadable accounts give a red
 * one and a missing key store a yellow one; if neither holds, nothing is rendered. Retrying is
 * left to the function that comes with the accounts.
 */
import { Button } from '@mantine/core'
import { Banner } from '@ui/shell'
import type { ReactNode } from 'react'
import type { StoredAccounts } from './use-stored-accounts'

/** Says when accounts cannot be read, or are stored without the system's key store. `children` continue the latter. */
export function EncryptionWarning({ accounts, children }: { accounts: StoredAccounts; children?: ReactNode }) {
  const { encryptionAvailable, isUnreadable, retryKeyStore } = accounts
  if (encryptionAvailable && !isUnreadable) return null
  // False while the key store works, in which case the banner has no button: trying again could
  // not help with a damaged file.
  const retry = !encryptionAvailable && (
    <Button size="compact-sm" variant="default" onClick={() => void retryKeyStore()}>
      Try Again
    </Button>
  )
  // Tested first because both conditions can hold together, and accounts that cannot be read
  // matter more than how new ones are stored. The text then depends on whether the key store can
  // be reached.
  if (isUnreadable) {
    return (
      <Banner tone="danger" title="Your connected accounts cannot be read" actions={retry}>
        {encryptionAvailable
          ? 'Their file is damaged, or it comes from another computer. Connect them again. The old file is kept.'
          : "Your system's key store, which has the key, cannot be reached. The accounts come back as soon as it can, also when you connect others meanwhile."}
        {!encryptionAvailable && isLinux && ` ${LINUX_ADVICE}`}
      </Banner>
    )
  }
  return (
    <Banner tone="warning" actions={retry}>
      {isLinux ? (
        <>No key store was found. Credentials are encrypted with a key file on this machine instead. {LINUX_ADVICE}</>
      ) : (
        <>
          OS keychain is not available (app is not code-signed). Credentials will be stored with fallback encryption
          that is tied to this machine. {children}
        </>
      )}
    </Banner>
  )
}

/**
 * Read once when the module loads. Both constants may stand below the component because it uses
 * them only when it renders.
 */
const isLinux = WindowBridge.platform === 'linux'
const LINUX_ADVICE = 'Install and unlock gnome-keyring or KWallet, then try again.'
