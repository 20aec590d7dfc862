export interface ShellInfo {
  cwd: string
  branch: string
}

const INTRODUCER = '\x1b]7337;'
const BELL = '\x07'
/** Longer than any path and branch. Output that merely looks like a marker must not be held back for ever. */
const MAX_MARKER_LENGTH = 8192

/** Takes the shell integration's prompt markers out of output. `pending` belongs in front of the next chunk. */
export function parseOscSequences(chunk: string): { text: string; infos: ShellInfo[]; pending: string } {
  const [first = '', ...marked] = chunk.split(INTRODUCER)
  const parsed = { text: first, infos: [] as ShellInfo[], pending: '' }
  for (const [index, piece] of marked.entries()) {
    const end = piece.indexOf(BELL)
    if (end !== -1) {
      const [cwd = '', ...branch] = piece.slice(0, end).split(';')
      parsed.infos.push({ cwd, branch: branch.join(';') })
      parsed.text += piece.slice(end + 1)
    } else if (index === marked.length - 1 && piece.length < MAX_MARKER_LENGTH) parsed.pending = INTRODUCER + piece
    else parsed.text += piece
  }
  return parsed
}
