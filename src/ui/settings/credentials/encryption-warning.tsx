import { Banner } from '@ui/shell'
import type { ReactNode } from 'react'

/** `children` continue the text. */
export function EncryptionWarning({ children }: { children?: ReactNode }) {
  return (
    <Banner tone="warning">
      OS keychain is not available (app is not code-signed). Credentials will be stored with fallback encryption that is
      tied to this machine. {children}
    </Banner>
  )
}
