import type { SlashCommand } from '@shared/agent-sessions'
import type { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import { isCommandAvailable } from '@ui/session/launch'

/** Hides the commands that start a kind of work which the project is not set up for. */
export function filterSlashCommandsByCapability(commands: readonly SlashCommand[], level: CapabilityLevel) {
  // "work" never gets a command tab, so it has no level of its own. Like "build", it needs a team.
  return commands.filter(({ name }) => isCommandAvailable(name.toLowerCase().replace(/^work$/, 'build'), level))
}
