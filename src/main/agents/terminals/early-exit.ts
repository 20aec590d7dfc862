import { stripVTControlCharacters } from 'node:util'
import { CLAUDE_CODE_MISSING } from '../programs/find-program'

/** A shell's exit status for a command that it does not know. */
const COMMAND_NOT_FOUND = 127
/** Moves the cursor, or clears the screen with a final "J". */
// biome-ignore lint/suspicious/noControlCharactersInRegex: terminal sequences begin with ESC.
const DRAWING = /\x1b\[[\d;]*[A-Jf]/g
const MAX_QUOTED_CHARS = 500

/** Why Claude Code ended before it did anything, as a sentence for the user. `output` is the terminal's. */
export function describeEarlyExit(exitCode: number, output: string): string {
  if (exitCode === COMMAND_NOT_FOUND) return CLAUDE_CODE_MISSING
  const message = `Claude Code ended before it had begun to work (exit status ${exitCode})`
  const lastWords = lastWordsOf(output)
  return lastWords ? `${message}: ${lastWords}` : `${message}.`
}

/** The text since the screen was cleared. Empty for a full-screen program, whose output cannot be read as text. */
function lastWordsOf(output: string): string {
  const drawn = [...output.matchAll(DRAWING)].at(-1)
  if (drawn && !drawn[0].endsWith('J')) return ''
  const lines = stripVTControlCharacters(output.slice(drawn ? drawn.index + drawn[0].length : 0)).split(/[\r\n]+/)
  // An interactive shell repeats the command that ends it.
  const words = lines.filter((line) => line.trim() && !/^(exit|logout)$/.test(line))
  return words.join('\n').slice(-MAX_QUOTED_CHARS)
}
