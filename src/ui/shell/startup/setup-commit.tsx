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
  directoryPath: string
  /** On the button that commits and pushes. */
  action: string
}

/** The step that the user has to do by hand, if there is one. */
const useRemainingStep = createStore<{ step?: RemainingStep }>(() => ({}))

let latestSetup: Promise<boolean> = Promise.resolve(true)

/** Waits for a set-up by this page. Gives false when the page shows the user what is left to do. */
export const whenSetUp = () => latestSetup

/** Adds Ivra's files to a new project and commits them. The page must stay open until then. Never rejects. */
export async function setUpNewProject(directoryPath: string, mergeRecommendedPermissions: boolean): Promise<void> {
  async function setUp(): Promise<boolean> {
    const { syncIvraDirectory, commitSetupChanges } = callsOf(IvraDirectoryService)
    await syncIvraDirectory({ directoryPath, mergeRecommendedPermissions })
    const outcome = await commitSetupChanges({ directoryPath })
    tellSetupCommit(outcome, directoryPath)
    return outcome.success && !outcome.command
  }
  // The project's own window offers whatever is missing.
  latestSetup = setUp().catch(() => true)
  await latestSetup
}

/** Tells the user what is left to do after the set-up files were committed, or were not. */
export function tellSetupCommit({ success, error, pushProblem, command }: SetupCommit, directoryPath: string): void {
  const title = success ? "Ivra's files are committed, but not pushed" : "Ivra's files could not be committed"
  const reason = success ? pushProblem : `${error}\nTo commit them yourself:`
  const action = success ? 'Push Again' : 'Try Again'
  if (command) useRemainingStep.setState({ step: { title, reason, command, directoryPath, action } })
  else if (!success) tellFailure(title)(error)
}

/** Tells the user once what an earlier run has left undone. */
export async function tellUnfinishedSetup(directoryPath: string): Promise<void> {
  const unfinished = await WindowBridge.ivraDirectory.takeUnfinishedSetup(directoryPath)
  if (!unfinished) return
  const { isCommitted, command } = unfinished
  const [done, rest, action] = isCommitted ? ['committed', 'pushed', 'Push'] : ['written', 'committed', 'Commit']
  const title = `Ivra's files are not ${rest} yet`
  const reason = `An earlier run of Ivra has ${done} them in this project, but not ${rest} them. Agents can work all the same. To do it yourself:`
  useRemainingStep.setState({ step: { title, reason, command, directoryPath, action } })
}

/** Stays until it is closed, since the user may need the command later. A notification would cover the board. */
export function SetupCommitBanner() {
  const step = useRemainingStep((state) => state.step)
  if (!step) return null
  return (
    <Banner flush tone="warning" title={step.title} actions={<CommitButton {...step} />} onDismiss={dismiss}>
      <div style={{ display: 'grid', gap: 6, maxWidth: 640, whiteSpace: 'pre-line' }}>
        {step.reason}
        <ShellCommand text={step.command} />
      </div>
    </Banner>
  )
}

const dismiss = () => useRemainingStep.setState({ step: undefined })

/** For after the user has finished a merge, connected an account, or is online again. */
function CommitButton({ directoryPath, action }: RemainingStep) {
  const [isBusy, setIsBusy] = useState(false)
  async function commit() {
    setIsBusy(true)
    try {
      const outcome = await callsOf(IvraDirectoryService).commitSetupChanges({ directoryPath })
      if (outcome.success) dismiss()
      tellSetupCommit(outcome, directoryPath)
    } catch (error) {
      tellFailure("Ivra's files could not be committed")(error)
    } finally {
      setIsBusy(false)
    }
  }
  return (
    <Button size="compact-sm" variant="default" loading={isBusy} onClick={() => void commit()}>
      {action}
    </Button>
  )
}
