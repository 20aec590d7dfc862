import type { ContentBlock, RunReference } from './agent-sessions'

/** What a window asks for when it opens a tab's terminal. */
export interface PtySpawnRequest extends RunReference {
  cwd: string
  shell?: string
  args?: string[]
  env?: Record<string, string>
  /** Runs `shell` itself instead of an interactive shell. */
  directExec?: boolean
  resumeSessionId?: string
  shellType?: string
  /** Given when an agent runs in the terminal. */
  runtime?: string
}

/** For a Claude Code in a terminal that must not run what the project's files name. Empty when it may. */
export interface TerminalAgentOptions {
  args: string[]
  /** The project's instructions, which such a Claude Code does not read by itself. Belongs to the system prompt. */
  instructions: string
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
