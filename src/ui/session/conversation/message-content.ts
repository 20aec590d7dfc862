import type { ContentBlock } from '@shared/agent-sessions'
import { attachmentsToContentBlocks, type ChatAttachment } from '@shared/chat-attachments'
import { errorMessageOf } from '@shared/error-message'
import { extractFileMentions } from '@shared/file-mentions'
import { resolveInWorktree } from '@shared/worktree-paths'

/** Converts a typed message for the agent. Without mentions or attachments it stays plain text. */
export async function buildMessageContent(
  text: string,
  attachments: ChatAttachment[] = [],
  worktreePath?: string,
): Promise<string | ContentBlock[]> {
  const expanded = worktreePath ? await expandFileMentions(text, worktreePath) : undefined
  const attached = attachmentsToContentBlocks(attachments)
  if (expanded) return [...expanded, ...attached]
  if (attached.length === 0) return text
  return text.trim() ? [...attached, { type: 'text', text }] : attached
}

/** One block per mentioned file, then the text. Undefined when there is no file to send. */
async function expandFileMentions(text: string, worktreePath: string): Promise<ContentBlock[] | undefined> {
  const paths = extractFileMentions(text)
  const files = (await Promise.all(paths.map((path) => readMentionedFile(path, worktreePath)))).flat()
  return files.length > 0 ? [...files, text].map((text) => ({ type: 'text', text })) : undefined
}

/** Recognises a text block that `readMentionedFile` has added to a sent message for a file mentioned in another block. */
export function isMentionedFile(text: string, texts: string[]): boolean {
  const [, fenced, unread] = /^(?:```(.+)\n|\[Error reading @(.+?): )/.exec(text) ?? []
  const path = fenced ?? unread
  return path !== undefined && texts.some((other) => other !== text && extractFileMentions(other).includes(path))
}

/** Nothing for a picture or another binary file: as text it would fill the context with noise. The agent can open it. */
async function readMentionedFile(path: string, worktreePath: string): Promise<string[]> {
  try {
    const content = await WindowBridge.readFile(resolveInWorktree(path.replace(/^\/+/, ''), worktreePath))
    return content.includes('\0') ? [] : [`\`\`\`${path}\n${content}\n\`\`\``]
  } catch (error) {
    const message = errorMessageOf(error)
    return [`[Error reading @${path}: ${message.includes('size limit') ? 'file exceeds 500KB size limit' : message}]`]
  }
}
