import { Button, Checkbox, Code, Text } from '@mantine/core'
import { PermissionsPreview } from '@ui/settings'
import { useIvraCapabilitiesStore } from '@ui/shell'
import { useEffect, useState } from 'react'
import { type CommitResult, handleCommitSetup, handleSetupLocal, leaveSetup } from './set-up-project'

/** All of `.claude` would include the user's local settings, which may hold tokens. */
const COMMIT_COMMAND = 'git add .ivra .claude/hooks .claude/settings.json .mcp.json && git commit'

interface Props {
  directoryPath: string
}

/** Creates the project's configuration, then offers to commit it. */
export function TeamSetup({ directoryPath }: Props) {
  const [isConfigured, setIsConfigured] = useState(false)
  useEffect(() => () => useIvraCapabilitiesStore.setState({ isHeld: false }), [])
  if (isConfigured) return <CommitStep directoryPath={directoryPath} />
  return <ConfigureStep directoryPath={directoryPath} onConfigured={() => setIsConfigured(true)} />
}

function ConfigureStep({ directoryPath, onConfigured }: Props & { onConfigured(): void }) {
  const [mergePermissions, setMergePermissions] = useState(true)
  const [isBusy, setIsBusy] = useState(false)
  const [error, setError] = useState('')

  async function setUp() {
    setError('')
    setIsBusy(true)
    const result = await handleSetupLocal(directoryPath, mergePermissions)
    setIsBusy(false)
    if (result.success) onConfigured()
    else setError(result.error)
  }

  return (
    <>
      <Text>
        Creates <Code>.ivra/</Code> configuration directory
      </Text>
      <PermissionsPreview>
        <Checkbox
          label={
            <>
              Add recommended permissions to <Code>settings.json</Code>
            </>
          }
          checked={mergePermissions}
          onChange={(event) => setMergePermissions(event.currentTarget.checked)}
        />
      </PermissionsPreview>
      {error && <Failure message={error} />}
      <Button size="md" fullWidth loading={isBusy} onClick={setUp}>
        Set up
      </Button>
    </>
  )
}

function CommitStep({ directoryPath }: Props) {
  const [isBusy, setIsBusy] = useState(false)
  const [result, setResult] = useState<CommitResult>()

  async function commit() {
    setIsBusy(true)
    setResult(await handleCommitSetup(directoryPath))
  }

  if (result?.success) {
    const push = result.pushed ? ' Pushed to origin.' : ' Push when ready: git push'
    return <Text role="status">Committed.{result.hasOrigin && push}</Text>
  }
  return (
    <>
      {result ? (
        <Failure message={result.error} />
      ) : (
        <>
          <Text>Configuration created. These files need to be committed to your repository.</Text>
          <Button size="md" fullWidth loading={isBusy} onClick={commit}>
            Do it for me
          </Button>
        </>
      )}
      <Text c="dimmed">
        {result ? 'Commit manually: ' : 'Or commit manually: '}
        <Code>{result?.command ?? COMMIT_COMMAND}</Code>
      </Text>
      <Button variant="default" disabled={isBusy && !result} onClick={leaveSetup}>
        {result ? 'Continue without committing' : 'Continue'}
      </Button>
    </>
  )
}

function Failure({ message }: { message: string }) {
  return (
    <Text role="alert" c="var(--mantine-color-error)">
      {message}
    </Text>
  )
}
