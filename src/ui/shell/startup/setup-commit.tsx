import { Button } from '@mantine/core'
import { type CommitSetupChangesResponse, IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { useState } from 'react'
import { createStore } from '../create-store'
import { Banner } from '../display/banner'
import { ShellCommand } from '../display/shell-command'
import { tellFailure } from '../errors/tell-failure'
import { callsOf } from '../structured-calls'

type SetupCommit = Pick<CommitSetupChangesResponse, 'success' | 'error' | 'pushProblem' | 'command'>

interface RemainingStep {
  title: string
  reason?: string
  command: string
  /** The project whose commit is only not pushed yet. */
  unpushed?: string
}

/** What is left to do by hand. */
const useRemainingStep = createStore<{ step?: RemainingStep }>(() => ({}))

/** Tells the user what is left to do after the set-up files were committed, or were not. */
export function tellSetupCommit({ success, error, pushProblem, command }: SetupCommit, directoryPath: string): void {
  const title = success ? "Ivra's files are committed, but not pushed" : "Ivra's files could not be committed"
  const reason = success ? pushProblem : `${error}\nTo commit them yourself:`
  const unpushed = success ? directoryPath : undefined
  if (command) useRemainingStep.setState({ step: { title, reason, command, unpushed } })
  else if (!success) tellFailure(title)(error)
}

/** Stays until it is closed, since the user may need the command later. A notification would cover the board. */
export function SetupCommitBanner() {
  const step = useRemainingStep((state) => state.step)
  if (!step) return null
  return (
    <Banner
      flush
      tone="warning"
      title={step.title}
      actions={step.unpushed && <PushButton directoryPath={step.unpushed} />}
      onDismiss={dismiss}
    >
      <div style={{ display: 'grid', gap: 6, maxWidth: 640, whiteSpace: 'pre-line' }}>
        {step.reason}
        <ShellCommand text={step.command} />
      </div>
    </Banner>
  )
}

const dismiss = () => useRemainingStep.setState({ step: undefined })

/** For after the user has connected an account, or is online again. */
function PushButton({ directoryPath }: { directoryPath: string }) {
  const [isPushing, setIsPushing] = useState(false)
  async function push() {
    setIsPushing(true)
    try {
      const outcome = await callsOf(IvraDirectoryService).commitSetupChanges({ directoryPath })
      if (outcome.pushed) dismiss()
      else tellSetupCommit(outcome, directoryPath)
    } catch (error) {
      tellFailure('The commit could not be pushed')(error)
    } finally {
      setIsPushing(false)
    }
  }
  return (
    <Button size="compact-sm" variant="default" loading={isPushing} onClick={() => void push()}>
      Push Again
    </Button>
  )
}
