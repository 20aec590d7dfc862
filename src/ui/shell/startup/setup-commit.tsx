import { Text } from '@mantine/core'
import { notifications } from '@mantine/notifications'
import type { CommitSetupChangesResponse } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { ShellCommand } from '../display/shell-command'
import { tellFailure } from '../errors/tell-failure'

type SetupCommit = Pick<CommitSetupChangesResponse, 'success' | 'error' | 'pushProblem' | 'command'>

/** Tells the user what is left to do after the set-up files were committed, or were not. */
export function tellSetupCommit({ success, error, pushProblem, command }: SetupCommit): void {
  const title = success ? "Ivra's files are committed, but not pushed" : "Ivra's files could not be committed"
  const reason = success ? pushProblem : `${error}\nTo commit them yourself:`
  // It stays until it is closed: the user may need the command later.
  if (command) notifications.show({ color: 'yellow', title, message: <Remaining reason={reason} command={command} /> })
  else if (!success) tellFailure(title)(error)
}

function Remaining({ reason, command }: { reason?: string; command: string }) {
  return (
    <>
      <Text inherit mb="xs" style={{ whiteSpace: 'pre-line' }}>
        {reason}
      </Text>
      <ShellCommand text={command} />
    </>
  )
}
