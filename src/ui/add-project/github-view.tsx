import { Anchor } from '@mantine/core'
import { GITHUB_HOST, GitHubCredentialForm, githubBaseUrl, storeTestedCredential } from '@ui/settings'
import { useState } from 'react'
import { FormCard } from './form-card'
import { useSubmission } from './use-submission'

interface Props {
  onConnected: () => void
  /** Public repositories need no account. */
  onSkip: () => void
  onBack: () => void
}

export function GitHubView({ onConnected, onSkip, onBack }: Props) {
  const [token, setToken] = useState('')
  const [host, setHost] = useState(GITHUB_HOST)
  const [testResult, setTestResult] = useState<{ success: boolean; message: string }>()
  const { busy, submit } = useSubmission((message) => setTestResult({ success: false, message }))

  const connect = () =>
    submit(async () => {
      setTestResult(undefined)
      const result = await storeTestedCredential('github', { token: token.trim(), baseUrl: githubBaseUrl(host) })
      setTestResult(result)
      if (result.success) onConnected()
    })

  return (
    <FormCard title="Clone a repository" text="Connect to GitHub to clone private repositories" onBack={onBack}>
      <GitHubCredentialForm
        section
        token={token}
        onTokenChange={setToken}
        host={host}
        onHostChange={setHost}
        onTestConnection={connect}
        isTesting={busy}
        testResult={testResult}
      />
      <Anchor component="button" type="button" ta="left" onClick={onSkip}>
        Clone a public repository without an account
      </Anchor>
    </FormCard>
  )
}
