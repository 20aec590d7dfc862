/*
 * Asks for a GitHub token and host before cloning and reports the outcome through callbacks. The
 * form is controlled: its text, the busy flag and the last result live here, and `connect` updates
 * the latter two around a single test-and-store call. Skipping or going back does not store
 * anything.
 */
import { Anchor } from '@mantine/core'
import { GITHUB_HOST, GitHubCredentialForm, githubBaseUrl, storeTestedCredential } from '@ui/settings'
import { useState } from 'react'
import { FormCard } from './form-card'

interface Props {
  onConnected: () => void
  /** Public repositories need no account. */
  onSkip: () => void
  onBack: () => void
}

export function GitHubView({ onConnected, onSkip, onBack }: Props) {
  const [token, setToken] = useState('')
  const [host, setHost] = useState(GITHUB_HOST)
  const [isTesting, setIsTesting] = useState(false)
  const [testResult, setTestResult] = useState<{ success: boolean; message: string }>()

  async function connect() {
    setIsTesting(true)
    // Removes the last message, so that an old failure is not shown while a new test runs.
    setTestResult(undefined)
    try {
      const result = await storeTestedCredential('github', { token: token.trim(), baseUrl: githubBaseUrl(host) })
      setTestResult(result)
      // A refused credential arrives as a result, not as an exception, and its message stays in
      // the form.
      if (result.success) onConnected()
    } catch (error) {
      // A rejected call appears in the same place as a refused token; a thrown value that is no
      // Error is turned into text.
      setTestResult({ success: false, message: error instanceof Error ? error.message : String(error) })
    } finally {
      setIsTesting(false)
    }
  }

  return (
    <FormCard title="Clone a repository" text="Connect to GitHub to clone private repositories" onBack={onBack}>
      <GitHubCredentialForm
        section
        token={token}
        onTokenChange={setToken}
        host={host}
        onHostChange={setHost}
        onTestConnection={connect}
        isTesting={isTesting}
        testResult={testResult}
      />
      <Anchor component="button" type="button" ta="left" onClick={onSkip}>
        Clone a public repository without an account
      </Anchor>
    </FormCard>
  )
}
