import { launchCommand } from './launch-command'

const TAB_NAMES = new Map([
  ['github', 'Connect to GitHub'],
  ['jira', 'Connect to Jira'],
  ['linear', 'Connect to Linear'],
])

/** Starts the agent that moves the project's issues to that tracker. */
export function connectTracker(provider: string): Promise<void> {
  return launchCommand('connect_tracker', undefined, {
    tabName: TAB_NAMES.get(provider) ?? 'Connect Tracker',
    commandPath: 'commands/connect-tracker.md',
    initialMessage: `Start connect-tracker. Tracker: ${provider}`,
  })
}
