import type { ContentBlock, RunReference } from './agent-sessions'

/** A window's request to open a tab's terminal. */
export interface PtySpawnRequest extends RunReference {
  cwd: string
  shell?: string
  args?: string[]
  env?: Record<string, string>
  /** Typed into the shell, with its carriage return. */
  startLine?: string
  /** Runs `shell` itself instead of an interactive shell. */
  directExec?: boolean
  resumeSessionId?: string
  shellType?: string
  /** Given when an agent runs in the terminal. */
  runtime?: string
  /** A directly started Claude Code gets them as arguments; a shell finds their folder in `OPTION_FILES_VARIABLE`. */
  optionFiles?: OptionFiles
}

/**
 * The texts of options that Claude Code reads from files. They are too long for a typed line, and PowerShell loses the
 * quotation marks of a program's arguments.
 */
export type OptionFiles = Partial<Record<'append-system-prompt-file' | 'settings' | 'mcp-config', string>>

export const OPTION_FILES_VARIABLE = 'IVRA_OPTION_FILES'

/** Options for Claude Code in a terminal, taken from the settings and the project. */
export interface TerminalAgentOptions {
  args: string[]
  files: OptionFiles
  /** For an agent that must not read the project's instructions by itself. They belong to the system prompt. */
  instructions: string
  /** The platform of the terminal's shell. In a sandbox or container it is always Linux. */
  platform: string
}

/** Sent with the exit of a Claude Code that has not begun its task, or could not go on with its conversation. */
export interface FailedTerminalStart {
  reason: string
  isResume: boolean
}

export interface MessageWithImages {
  text: string
  images: { mimeType: string; base64: string }[]
}

export function toMessageWithImages(content: string | ContentBlock[]): MessageWithImages {
  if (typeof content === 'string') return { text: content, images: [] }
  return {
    text: content.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n\n'),
    images: content.flatMap((block) =>
      block.type === 'image' ? { mimeType: block.source.media_type, base64: block.source.data } : [],
    ),
  }
}

/** Text that is safe to type into a terminal: a control character would act as a key, such as Ctrl+C. */
export function withoutControlCharacters(text: string): string {
  return text.replaceAll('\t', ' ').replace(/[^\P{Cc}\n]/gu, '')
}
