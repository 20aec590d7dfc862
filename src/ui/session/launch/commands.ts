import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import type { GlobalSettings } from '@ui/settings'

interface Command {
  tabName?: string
  /** Runs "commands/<command>.md" even when the launch names no prompt file. Other commands are plain chats then. */
  hasPrompt?: true
  minimumLevel?: CapabilityLevel
  modelSetting?: Extract<keyof GlobalSettings, `${string}Model`>
}

const { GIT, TEAM } = CapabilityLevel

const COMMANDS = new Map<string, Command>([
  ['build', { tabName: 'Planning...', hasPrompt: true, minimumLevel: TEAM, modelSetting: 'buildModel' }],
  ['collaborate', { tabName: 'Pairing...', hasPrompt: true, minimumLevel: GIT, modelSetting: 'pairModel' }],
  ['human-review', { tabName: 'Human-review', hasPrompt: true, minimumLevel: GIT, modelSetting: 'humanReviewModel' }],
  ['review', { tabName: 'Review', hasPrompt: true, minimumLevel: GIT }],
  ['guardrail', { hasPrompt: true, minimumLevel: TEAM }],
  ['permissions', { hasPrompt: true }],
  ['help', { tabName: 'Help', hasPrompt: true }],
  ['run-config', { tabName: 'Run Config', hasPrompt: true }],
  ['custom-workflow', { tabName: 'Custom', hasPrompt: true }],
  ['setup', { tabName: 'Building a Team' }],
  ['claude_chat', { tabName: 'Chat' }],
  ['claude_cli', { tabName: 'CLI' }],
])

/** The properties of a command that runs in a tab of its own; empty for an unknown one. */
export const describeCommand = (command: string): Command => COMMANDS.get(command) ?? {}

/** Nothing is refused while the level is unknown. */
export function isCommandAvailable(command: string, level: CapabilityLevel): boolean {
  return level === CapabilityLevel.UNSPECIFIED || level >= (describeCommand(command).minimumLevel ?? 0)
}
