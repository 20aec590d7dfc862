import { type JsonObject, listOf, objectOf } from '@shared/json-object'
import { commandLineOf, type FoundProgram, found } from './claude-programs'

export const OPENCODE_FILES = ['opencode.json', 'opencode.jsonc', '.opencode/opencode.json', '.opencode/opencode.jsonc']
/** OpenCode runs every script in these as soon as it works in the project. */
export const OPENCODE_FOLDERS = ['plugin', 'plugins', 'tool', 'tools'].map((name) => `.opencode/${name}`)
/** What the files in these folders define. An agent's or mode's permissions replace those that the user has chosen. */
const DEFINITIONS = {
  agent: 'an agent, with its permissions',
  mode: 'a mode, with its permissions',
  command: 'a command, which can run programs',
}
export const OPENCODE_DEFINITIONS = Object.entries(DEFINITIONS).flatMap(([name, subject]) =>
  [name, `${name}s`].map((folder) => ({
    folder: `.opencode/${folder}`,
    name: `OpenCode: definition of ${subject}`,
  })),
)

const HARMLESS_SETTINGS = new Set(['$schema', 'model', 'small_model', 'theme', 'keybinds', 'tui'])

/** Finds the programs, permissions and outside addresses in an OpenCode configuration. */
export function programsOfOpenCode({ mcp, plugin, ...others }: JsonObject): FoundProgram[] {
  return [
    ...Object.entries(objectOf(mcp)).map(([name, server]) =>
      found('server', name, server, commandLineOf(objectOf(server))),
    ),
    ...listOf(plugin).map((name) => found('program', 'OpenCode plug-in', name)),
    ...Object.entries(others).flatMap(([name, value]) =>
      HARMLESS_SETTINGS.has(name) ? [] : [found('setting', `OpenCode: ${name}`, value)],
    ),
  ]
}
