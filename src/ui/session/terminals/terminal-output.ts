import { CappedChunkBuffer, TERMINAL_BUFFER_MAX_CHARS } from '@shared/capped-chunk-buffer'

/** A terminal widget that is being shown. */
export interface TerminalScreen {
  /** Calls `onProcessed` once the text has been parsed. */
  write(text: string, onProcessed: () => void): void
  /** Writes output that arrived earlier. Its queries are out of date, and must not be answered. */
  catchUp(text: string): void
}

/** RIS: clears the screen and resets every mode. */
const FULL_RESET = '\x1bc'

const screens = new Map<string, TerminalScreen>()
/** Output of terminals whose pane is hidden, or has not been loaded yet. */
const backlogs = new Map<string, CappedChunkBuffer>()

/** Sends what the terminal has written meanwhile, and all further output, to the screen. */
export function showTerminalOutput(id: string, screen: TerminalScreen): () => void {
  screens.set(id, screen)
  const missed = backlogs.get(id)?.flush()
  if (missed) screen.catchUp(missed)
  return () => void screens.delete(id)
}

export function receiveTerminalOutput(id: string, text: string): void {
  const acknowledge = () => WindowBridge.terminal.acknowledge(id, text.length)
  const screen = screens.get(id)
  if (screen) screen.write(text, acknowledge)
  else {
    keep(id, text)
    acknowledge()
  }
}

export function replaceTerminalOutput(id: string, text: string): void {
  forgetTerminalOutput(id)
  const screen = screens.get(id)
  if (screen) screen.catchUp(FULL_RESET + text)
  else keep(id, FULL_RESET + text)
}

export function forgetTerminalOutput(id: string): void {
  backlogs.delete(id)
}

function keep(id: string, text: string): void {
  const backlog = backlogs.get(id) ?? new CappedChunkBuffer(TERMINAL_BUFFER_MAX_CHARS)
  backlog.push(text)
  backlogs.set(id, backlog)
}
