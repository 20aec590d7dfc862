import { GitHubCredentialForm, useHostAccount } from '@ui/settings'
import { useState } from 'react'
import { FormCard } from './form-card'

interface Props {
  onConnected: () => Promise<void>
  onBack: () => void
}

export function GitHubView({ onConnected, onBack }: Props) {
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
    </FormCard>
  )
}
