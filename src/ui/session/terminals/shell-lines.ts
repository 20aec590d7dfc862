// Command lines that are typed into an interactive shell.
import { OPTION_FILES_VARIABLE, type OptionFiles, withoutControlCharacters } from '@shared/terminals'

const SHELL_PROMPT_PATTERN = /[$%>#]\s*$/
const PROMPT_TIMEOUT_MS = 300
/** Until the shell reads its input, the terminal cuts lines at 4,096 bytes, and on macOS at 1,024. */
const MAX_LINE_BYTES = 900

/** Starts Claude Code on an empty screen. The shell ends with it and its exit status, and so does the tab's session. */
export function startLineOf(args: string[], files: OptionFiles, platform: string): string {
  const isPowerShell = platform === 'win32'
  const quote = isPowerShell ? quoteForPowerShell : quoteForShell
  const words = ['claude', ...args].map((word) => (/^[\w.-]+$/.test(word) ? word : quote(word)))
  const folder = isPowerShell ? `$env:${OPTION_FILES_VARIABLE}` : `$${OPTION_FILES_VARIABLE}`
  const options = Object.keys(files).map((option) => `--${option} "${folder}/${option}"`)
  const command = [...words, ...options].join(' ')
  // The leading blank keeps the line out of most shells' history.
  if (!isPowerShell) return ` clear; ${command}; exit\r`
  // PowerShell sets no exit status for a command that it does not know.
  return ` clear; $LASTEXITCODE = 127; ${command}; exit $LASTEXITCODE\r`
}

/** Except on Windows the command replaces the shell, so that the terminal ends with it. */
export function wrapRunCommand(command: string, platform: string): string {
  return platform === 'win32' ? `${withoutControlCharacters(command)}\r` : `exec sh -c ${quoteForShell(command)}\r`
}

/** Types the line when a shell that has just been started shows its prompt, and after 300 ms at the latest. */
export function typeAtShellPrompt(id: string, line: string, isWanted: () => boolean): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(type, PROMPT_TIMEOUT_MS)
    const stop = WindowBridge.terminal.onData((from, text) => {
      if (from === id && SHELL_PROMPT_PATTERN.test(text)) type()
    })
    function type() {
      clearTimeout(timer)
      stop()
      if (isWanted()) WindowBridge.terminal.write(id, line)
      resolve()
    }
  })
}

/** One word for POSIX shells and fish, which treats a backslash inside single quotes as an escape. */
function quoteForShell(text: string): string {
  const encoder = new TextEncoder()
  let quoted = ''
  let lineBytes = 0
  for (const character of withoutControlCharacters(text)) {
    if (lineBytes >= MAX_LINE_BYTES) {
      quoted += "'\\\n'"
      lineBytes = 0
    }
    const piece = character === "'" || character === '\\' ? `'\\${character}'` : character
    quoted += piece
    lineBytes = character === '\n' ? 0 : lineBytes + encoder.encode(piece).length
  }
  return `'${quoted}'`
}

/** PowerShell also ends a quotation at typographic single quotes. */
const quoteForPowerShell = (text: string) => `'${withoutControlCharacters(text).replace(/['‘’‚‛]/g, '$&$&')}'`
