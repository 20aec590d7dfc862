import { isRemoteTracker, TRACKERS } from '@shared/trackers'
import { launchCommand } from './launch-command'

/** Starts the agent that moves the project's issues to that tracker. */
export function connectTracker(provider: string): Promise<void> {
  return launchCommand('connect_tracker', undefined, {
    tabName: isRemoteTracker(provider) ? `Connect to ${TRACKERS[provider].name}` : 'Connect Tracker',
    commandPath: 'commands/connect-tracker.md',
    initialMessage: `Start connect-tracker. Tracker: ${provider}`,
  })
}
