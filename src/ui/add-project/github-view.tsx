import { Anchor } from '@mantine/core'
import { GitHubCredentialForm, useHostAccount } from '@ui/settings'
import { useState } from 'react'
import { FormCard } from './form-card'

interface Props {
  onConnected: () => Promise<void>
  /** Public repositories need no account. */
  onSkip: () => void
  onBack: () => void
}

export function GitHubView({ onConnected, onSkip, onBack }: Props) {
  const account = useHostAccount('github', { credentialKey: 'github', onConnected })
  const [view, setView] = useState('choose')
  return (
    <FormCard
      title="Clone a repository"
      text="Connect to GitHub to clone private repositories"
      // The form's other views have a "Back" of their own.
      onBack={view === 'choose' ? onBack : undefined}
    >
      <GitHubCredentialForm {...account} onViewChange={setView} />
      {view === 'choose' && (
        <Anchor component="button" type="button" onClick={onSkip}>
          Clone a public repository without an account
        </Anchor>
      )}
    </FormCard>
  )
}
