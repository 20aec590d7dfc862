import { launchEphemeralCommand } from '@ui/session/launch'
import { tellFailure } from '@ui/shell'

/** The launches, as JSON, whose agents have yet to start. */
const underWay = new Set<string>()

/**
 * Opens a command tab, and tells the user when none could be opened. Until its agent starts, the same launch again, for
 * example by a double click, opens no other tab. Never rejects.
 */
export async function launchCommand(...launch: Parameters<typeof launchEphemeralCommand>): Promise<void> {
  const [, issueNumber] = launch
  const key = JSON.stringify(launch)
  // An issue has only one tab anyway, which the second launch may have to bring to the front.
  if (!issueNumber && underWay.has(key)) return
  underWay.add(key)
  try {
    const outcome = await launchEphemeralCommand(...launch)
    if ('reason' in outcome) throw new Error(outcome.reason)
  } catch (error) {
    tellFailure('The agent could not be started')(error)
  } finally {
    underWay.delete(key)
  }
}

export function launchHumanReview(issueNumber: number, title: string): Promise<void> {
  return launchCommand('human-review', issueNumber, { tabName: title })
}
