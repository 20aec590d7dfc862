import { launchEphemeralCommand } from '@ui/session/launch'
import { tellFailure } from '@ui/shell'

/** Opens a command tab, and tells the user when none could be opened. Never rejects. */
export async function launchCommand(...launch: Parameters<typeof launchEphemeralCommand>): Promise<void> {
  try {
    const outcome = await launchEphemeralCommand(...launch)
    if ('reason' in outcome) throw new Error(outcome.reason)
  } catch (error) {
    tellFailure('The agent could not be started')(error)
  }
}

export function launchHumanReview(issueNumber: number, title: string): Promise<void> {
  return launchCommand('human-review', issueNumber, { tabName: title })
}
