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

/**
 * Redrawing the rows costs the widget far more than parsing, and it redraws in every frame that follows a write. So
 * pieces of this size, which come only in a flood, are collected for a moment and written together.
 */
const FLOOD_PIECE_CHARS = 32 * 1024
const MAX_COLLECTED_PIECES = 8
const COLLECT_MS = 50

const screens = new Map<string, TerminalScreen>()
/** Output of terminals whose pane is hidden, or has not been loaded yet. */
const backlogs = new Map<string, CappedChunkBuffer>()
const collected = new Map<string, { pieces: string[]; timer: ReturnType<typeof setTimeout> }>()

/** Sends what the terminal has written meanwhile, and all further output, to the screen. */
export function showTerminalOutput(id: string, screen: TerminalScreen): () => void {
  screens.set(id, screen)
  const missed = backlogs.get(id)?.flush()
  if (missed) screen.catchUp(missed)
  return () => {
    writeCollected(id)
    screens.delete(id)
  }
}

export function receiveTerminalOutput(id: string, text: string): void {
  if (!screens.has(id)) {
    keep(id, text)
    WindowBridge.terminal.acknowledge(id, text.length)
    return
  }
  const batch = collected.get(id) ?? { pieces: [], timer: setTimeout(writeCollected, COLLECT_MS, id) }
  batch.pieces.push(text)
  collected.set(id, batch)
  if (text.length < FLOOD_PIECE_CHARS || batch.pieces.length >= MAX_COLLECTED_PIECES) writeCollected(id)
}

export function replaceTerminalOutput(id: string, text: string): void {
  forgetTerminalOutput(id)
  const screen = screens.get(id)
  if (screen) screen.catchUp(FULL_RESET + text)
  else keep(id, FULL_RESET + text)
}

/** Adds a dimmed line of Ivra's own at the end of the output, and hides the cursor. */
export function appendTerminalNote(id: string, note: string): void {
  writeCollected(id)
  const text = `\r\n\x1b[2m[${note}]\x1b[0m\x1b[?25l`
  const screen = screens.get(id)
  if (screen) screen.catchUp(text)
  else keep(id, text)
}

export function forgetTerminalOutput(id: string): void {
  writeCollected(id)
  backlogs.delete(id)
}

function writeCollected(id: string): void {
  const batch = collected.get(id)
  if (!batch) return
  collected.delete(id)
  clearTimeout(batch.timer)
  // Not joined: the widget lets other work run only between two pieces.
  for (const text of batch.pieces)
    screens.get(id)?.write(text, () => WindowBridge.terminal.acknowledge(id, text.length))
}

function keep(id: string, text: string): void {
  const backlog = backlogs.get(id) ?? new CappedChunkBuffer(TERMINAL_BUFFER_MAX_CHARS)
  backlog.push(text)
  backlogs.set(id, backlog)
}
