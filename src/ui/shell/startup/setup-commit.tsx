import type { CommitSetupChangesResponse } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { createStore } from '../create-store'
import { Banner } from '../display/banner'
import { ShellCommand } from '../display/shell-command'
import { tellFailure } from '../errors/tell-failure'

type SetupCommit = Pick<CommitSetupChangesResponse, 'success' | 'error' | 'pushProblem' | 'command'>

/** What is left to do by hand. */
const useRemainingStep = createStore<{ step?: { title: string; reason?: string; command: string } }>(() => ({}))

/** Tells the user what is left to do after the set-up files were committed, or were not. */
export function tellSetupCommit({ success, error, pushProblem, command }: SetupCommit): void {
  const title = success ? "Ivra's files are committed, but not pushed" : "Ivra's files could not be committed"
  const reason = success ? pushProblem : `${error}\nTo commit them yourself:`
  if (command) useRemainingStep.setState({ step: { title, reason, command } })
  else if (!success) tellFailure(title)(error)
}

/** Stays until it is closed, since the user may need the command later. A notification would cover the board. */
export function SetupCommitBanner() {
  const step = useRemainingStep((state) => state.step)
  if (!step) return null
  return (
    <Banner flush tone="warning" title={step.title} onDismiss={() => useRemainingStep.setState({ step: undefined })}>
      <div style={{ display: 'grid', gap: 6, maxWidth: 640, whiteSpace: 'pre-line' }}>
        {step.reason}
        <ShellCommand text={step.command} />
      </div>
    </Banner>
  )
}
