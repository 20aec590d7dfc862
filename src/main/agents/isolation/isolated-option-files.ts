import { randomUUID } from 'node:crypto'
import { OPTION_FILES_VARIABLE, type OptionFiles } from '@shared/terminals'
import { optionArguments } from '../terminals/option-files'
import { TAB_VARIABLE } from './isolated-command'

/** Runs the agent's program, and removes the folder `$0` after it. A terminal tells it to end by a hang-up. */
export const REMOVE_AT_END = `
  export ${OPTION_FILES_VARIABLE}="$0"
  trap 'rm -rf "$0"' EXIT
  trap 'exit 129' HUP TERM
  "$@"`

/**
 * Gives an agent inside a sandbox or container its option files, which hold one line each. They come in front of its
 * standard input, from which the shell's `read` takes nothing beyond the line.
 */
export function withOptionFilesFromInput(tabId: string, files: OptionFiles, command: string[]) {
  const folder = `/tmp/ivra-options-${tabId}-${randomUUID()}`
  const store = Object.keys(files).map((option) => `IFS= read -r text; printf %s "$text" > "$0/${option}"`)
  // A killed agent has left its folder.
  const prepare = [`rm -rf "/tmp/ivra-options-$${TAB_VARIABLE}-"*`, 'umask 077', 'mkdir "$0"', ...store]
  return {
    command: [
      ...['sh', '-c', `(${prepare.join('; ')})${REMOVE_AT_END}`, folder],
      ...[...command, ...optionArguments(files, folder)],
    ],
    input: Object.values(files)
      .map((text) => `${text}\n`)
      .join(''),
  }
}
